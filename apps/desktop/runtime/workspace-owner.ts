import type { CloudGateway } from '#cloud-client/cloud-gateway'

/** Whose files the page believes to work on: the signed-in account, or this device. */
export function workspaceOwner({ session }: CloudGateway) {
  const { workspaceKey, id = 'local' } = session?.user ?? {}
  return workspaceKey || `user:${id}`
}
