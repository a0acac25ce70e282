/*
 * Checks what was entered and picks the endpoint and body for it. Faults are reported one at a
 * time, in the order email, code, password. `signInRequest` checks nothing itself, so
 * `faultOfSignIn` comes first.
 */
import { signInApi } from '#contracts/api/account'
import type { Endpoint } from '#contracts/api/endpoint'
import type { ShellKey } from '#renderer/i18n'

export type SignInMode = 'code' | 'password' | 'reset'
export type SignInEntry = { mode: SignInMode; email: string; code: string; password: string }

const SHORTEST_PASSWORD = 8

/** What the first wrong entry wants, if one is wrong. */
export function faultOfSignIn({ mode, email, code, password }: SignInEntry): ShellKey | undefined {
  if (!/^[^\s@]+@[^\s@]+$/.test(email.trim())) return 'desktop.validation.email'
  if (mode !== 'password' && !/^\d{6}$/.test(code)) return 'desktop.validation.code'
  // `code` ignores the password. For the others eight characters pass and seven don't, and only
  // the message differs.
  if (mode === 'code' || password.length >= SHORTEST_PASSWORD) return undefined
  return mode === 'reset' ? 'desktop.validation.newPassword' : 'desktop.validation.password'
}

/** What each way to sign in asks, and with what. */
export function signInRequest({ mode, email, code, password }: SignInEntry): [Endpoint, object] {
  const to = { email: email.trim() }
  if (mode === 'code') return [signInApi.withCode, { ...to, code }]
  if (mode === 'password') return [signInApi.withPassword, { ...to, password }]
  return [signInApi.withNewPassword, { ...to, code, password }]
}
