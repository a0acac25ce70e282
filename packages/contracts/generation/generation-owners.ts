// Whose a generation is, and under which ids it is known. The cloud keeps these records, and the app needs some of the rules.

const GENERATION_OWNERS = { USER: 'user', ADMIN: 'admin', GUEST: 'guest' } as const
export type GenerationOwner = {
  type: (typeof GENERATION_OWNERS)[keyof typeof GENERATION_OWNERS]
  id: string | null
  scope: string
}

/** How long a generation may wait, and how long its worker may stay silent. */
export const GENERATION_LIMITS = { queueMs: 15 * 60_000, leaseMs: 30_000 } as const

const PUBLIC_REQUEST_ID_PATTERN = /^[\w-]{20,100}$/
const IDEMPOTENCY_KEY_PATTERN = /^[\w-]{10,100}$/

/** The code of a failure: the job isn't the present account's, who therefore hears nothing of it. */
export const OTHER_ACCOUNT = 'OTHER_ACCOUNT'

export const validRequestId = (value: unknown) => PUBLIC_REQUEST_ID_PATTERN.test(String(value ?? ''))
export const validIdempotencyKey = (value: unknown) => IDEMPOTENCY_KEY_PATTERN.test(String(value ?? ''))

export function ownerForSession(session?: { role?: string; userId?: string | null } | null): GenerationOwner {
  const id = session?.userId || null
  if (session?.role === 'admin') return { type: 'admin', id, scope: 'admin' }
  return id ? { type: 'user', id, scope: `user:${id}` } : { type: 'guest', id, scope: 'guest' }
}
