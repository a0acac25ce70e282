import type { ShellKey } from '#renderer/i18n'

export type SignInMode = 'code' | 'password' | 'reset'
export type SignInEntry = { mode: SignInMode; email: string; code: string; password: string }

const SHORTEST_PASSWORD = 8

/** What the first wrong entry wants, if one is wrong. */
export function faultOfSignIn({ mode, email, code, password }: SignInEntry): ShellKey | undefined {
  if (!/^[^\s@]+@[^\s@]+$/.test(email.trim())) return 'desktop.validation.email'
  if (mode !== 'password' && !/^\d{6}$/.test(code)) return 'desktop.validation.code'
  if (mode === 'code' || password.length >= SHORTEST_PASSWORD) return undefined
  return mode === 'reset' ? 'desktop.validation.newPassword' : 'desktop.validation.password'
}

/** Where each way to sign in goes, and with what. */
export function signInRequest({ mode, email, code, password }: SignInEntry) {
  const to = { email: email.trim() }
  return {
    code: { path: '/api/imagine/email/verify-code', body: { ...to, code } },
    password: { path: '/api/desktop/login', body: { ...to, password } },
    reset: { path: '/api/imagine/password/reset', body: { ...to, code, password } },
  }[mode]
}
