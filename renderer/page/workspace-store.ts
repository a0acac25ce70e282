import { inject, provide, shallowReactive, type InjectionKey } from 'vue'

/** The project that a view is open on. */
export type OpenProject = { directory: string; name: string }

/** Something from outside that the canvas places when it is ready. */
export type PendingCanvasInsert = { id: string; label?: string } & (
  | { kind: 'text'; text: string }
  | { kind: 'image'; path: string; mimeType: string }
  | { kind: 'video'; path: string; mimeType: string; width: number; height: number; duration: number }
)

/** A message that another part of the app hands to the agent's chat, which sends it once. */
export type PendingAgentMessage = {
  directory: string
  prompt: string
  attachments: readonly unknown[]
  model?: string
  reasoningEffort?: string
}

export type WorkspaceStore = ReturnType<typeof createWorkspaceStore>

function createWorkspaceStore(project?: OpenProject) {
  return shallowReactive({
    project,
    pendingInsert: undefined as PendingCanvasInsert | undefined,
    pendingAgentMessage: undefined as PendingAgentMessage | undefined,

    setProject(opened: OpenProject) {
      this.project = opened
    },
    renameProject(directory: string, name: string) {
      if (this.project?.directory === directory) this.project = { directory, name }
    },
    queueInsert(insert?: PendingCanvasInsert) {
      this.pendingInsert = insert
    },
    takeInsert() {
      const insert = this.pendingInsert
      this.pendingInsert = undefined
      return insert
    },
  })
}

const key: InjectionKey<WorkspaceStore> = Symbol('workspace store')

/** Gives everything below this component a workspace of its own: settings may lie over an open canvas. */
export function provideWorkspaceStore(project?: OpenProject) {
  const store = createWorkspaceStore(project)
  provide(key, store)
  return store
}

export function useWorkspaceStore() {
  const store = inject(key)
  if (!store) throw new Error('No workspace is open above this component.')
  return store
}
