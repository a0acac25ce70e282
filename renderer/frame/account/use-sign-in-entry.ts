import { reactive } from 'vue'
import type { SignInEntry } from './sign-in-rules.ts'
import { useEmailCode } from './use-email-code.ts'

export type SignIn = ReturnType<typeof useSignInEntry>

/** What has been entered to sign in. It outlives the panel: the code is fetched from a mailbox meanwhile. */
export const useSignInEntry = () => ({
  entry: reactive<SignInEntry>({ mode: 'code', email: '', code: '', password: '' }),
  emailCode: useEmailCode(),
})
