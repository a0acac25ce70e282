import { flag, get, post, text } from './endpoint.ts'

/** As the cloud service tells it; the user `local` stands for this device, where nobody is signed in. */
export type CloudUser = {
  id: string
  email?: string
  name?: string
  points?: number
  hasPassword?: boolean
  workspaceKey?: string
  cloudAccountKey?: string
}
export type CloudSession = { csrf?: string; role?: string; user?: CloudUser }

/** One change of the account's credits, as the service keeps it. */
export type LedgerRow = {
  createdAt?: string
  /** The service's words for the change; a key of our texts. */
  reason?: string
  delta?: number | string | null
  paymentOrderId?: string
}

type LedgerSummary = {
  spent?: number
  gained?: number
  /** Held back for generations that are running. */
  reserved?: number
  dailyUsage?: { createdAt: string; spent: number }[]
}

export const accountApi = {
  /** Whose files the page works on. `fresh` asks the cloud service again. */
  session: get('/api/imagine/session', { fresh: flag }).gives<{ session: CloudSession }>(),
  /** Who is signed in at this desktop; `expired` when the service has ended the session. */
  status: get('/api/desktop/status').gives<{ cloud: { account: CloudUser | null; expired: boolean } }>(),
}

/** What the cloud service itself answers. */
export const cloudAccountApi = {
  /** Of the time between two moments in ISO form. */
  ledger: get('/api/imagine/ledger', { from: text, to: text }).gives<{
    items?: LedgerRow[]
    summary?: LedgerSummary
  }>(),
}

const address = { email: text }
const code = { ...address, code: text }

/** The window's own ways in and out. */
export const signInApi = {
  /** Sends a code to the address; `cooldown` says how many seconds to wait before the next. */
  sendCode: post('/api/imagine/email/request-code', address).gives<{ cooldown?: number }>(),
  withCode: post('/api/imagine/email/verify-code', code).gives(),
  withPassword: post('/api/desktop/login', { ...address, password: text }).gives(),
  withNewPassword: post('/api/imagine/password/reset', { ...code, password: text }).gives(),
  signOut: post('/api/desktop/logout').gives(),
}

/** These change who is signed in, or how. */
export const accountChangesApi = {
  rename: post('/api/imagine/profile', { name: text }).gives(),
  changePassword: post('/api/imagine/password', { currentPassword: text, newPassword: text }).gives(),
  signOut: post('/api/imagine/logout').gives(),
}
