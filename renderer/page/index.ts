/** The page itself: when it saves and reloads, what it remembers, and how areas speak that don't know each other. */

export { mcpConnectionRevision } from './mcp-connection-revision.ts'
export { nextTurn } from './next-turn.ts'
export { onMac } from './on-mac.ts'
export {
  forget,
  loadPageMemory,
  recall,
  recallKeys,
  recallList,
  remember,
  rememberList,
} from './page-memory.ts'
export { openSignIn } from './open-sign-in.ts'
export { onPageSave, savePage } from './page-saves.ts'
export { reloadWindow } from './reload-window.ts'
export { tellPage } from './tell-page.ts'
export { useUpdateStatus } from './use-update-status.ts'
export { WEBSITE } from './website.ts'
export { type PendingCanvasInsert, provideWorkspaceStore, useWorkspaceStore } from './workspace-store.ts'
