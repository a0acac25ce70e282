import type { CloudSession } from '#contracts/api/account'

/** Whose files a session works on. */
export function sessionOwnerKey({ role, user }: CloudSession) {
  if (user?.workspaceKey) return user.workspaceKey
  if (user?.id) return `user:${user.id}`
  return role === 'admin' ? 'admin' : ''
}
