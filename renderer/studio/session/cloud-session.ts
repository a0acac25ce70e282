/** The record of who is signed in. The user `local` stands for this device, where nobody is. */
export type CloudSession = { csrf?: string; role?: string; user?: CloudUser }

export type CloudUser = {
  id: string
  email?: string
  name?: string
  points?: number
  hasPassword?: boolean
  workspaceKey?: string
  cloudAccountKey?: string
}

/** Whose files a session works on. */
export function sessionOwnerKey({ role, user }: CloudSession) {
  if (user?.workspaceKey) return user.workspaceKey
  if (user?.id) return `user:${user.id}`
  return role === 'admin' ? 'admin' : ''
}
