/*
 * Sets up the documents of one project and shares them with the components below.
 * provideDocumentWorkspace builds a scope first, then the project files, the tabs and the
 * coordination that depend on it, and provides them under a private symbol that
 * useDocumentWorkspace injects. What the surroundings may call is gathered separately in
 * operations. One abort signal in the scope spans the whole life of the workspace.
 */
import { inject, onBeforeUnmount, provide, type InjectionKey } from 'vue'
import { failure } from '#contracts/errors'
import { createRevisionTracker, createScopedWorkspaceFileClient } from '#renderer/files'
import { showDocumentError } from './document-error.ts'
import type { DocumentHost } from './document-host.ts'
import type { DocumentScope } from './document-scope.ts'
import { createDocumentTools } from './document-tools.ts'
import { createFileCoordination, type FileCoordination } from './file-coordination.ts'
import { createProjectFiles, type ProjectFiles } from './project-files.ts'
import { createDocumentTabs, type DocumentTabs } from './tabs/document-tabs.ts'
import { useStoredLayout } from './tabs/stored-layout.ts'
import type { ViewerWish } from './viewers/choose-viewer.ts'
import { listFileExtensions } from './viewers/extension-list.ts'

export type DocumentWorkspaceOptions = {
  directory: string
  host: DocumentHost
  isActive: () => boolean
  ask: ViewerWish['ask']
  refreshTree: () => void
}

/** What the page around the panel, and agents, can ask of it. */
export type DocumentWorkspace = ReturnType<typeof provideDocumentWorkspace>['operations']

type Shared = Pick<DocumentWorkspaceOptions, 'isActive' | 'refreshTree'> &
  Pick<FileCoordination, 'fileAction' | 'replaceFile'> & {
    scope: DocumentScope
    project: ProjectFiles
    tabs: DocumentTabs
  }

/**
 * Not exported, so other modules reach the shared value through useDocumentWorkspace, which
 * expects a providing ancestor.
 */
const SHARED: InjectionKey<Shared> = Symbol('documentWorkspace')

/** For the components inside the panel. */
export const useDocumentWorkspace = () => inject(SHARED)!

/** The documents of one project. Unsaved text isn't saved when they go: who lets them go calls `flushSave` first. */
export function provideDocumentWorkspace({
  directory,
  host,
  isActive,
  ask,
  refreshTree,
}: DocumentWorkspaceOptions) {
  const closed = new AbortController()
  const scope = {
    directory,
    host,
    files: createScopedWorkspaceFileClient(directory),
    revisions: createRevisionTracker(),
    signal: closed.signal,
  }
  const project = createProjectFiles(scope)
  const tabs = createDocumentTabs(scope, project, ask, refreshTree)
  const layout = useStoredLayout(scope, tabs)
  // fileAction and replaceFile go to the components inside; the rest of the coordination becomes
  // part of operations.
  const { fileAction, replaceFile, ...coordination } = createFileCoordination(scope, tabs, refreshTree)
  provide(SHARED, { scope, project, tabs, isActive, refreshTree, fileAction, replaceFile })

  listFileExtensions().catch(showDocumentError)
  onBeforeUnmount(() => {
    // The layout is saved before the abort, while the scope is still open. The abort then ends
    // work that listens to the signal, with this failure as its reason.
    layout.save()
    closed.abort(failure('文档工作区已关闭', 409))
  })

  const operations = {
    ...createDocumentTools(scope, tabs, layout.restored),
    ...coordination,
    // Saves the layout at once and returns the tabs' own saving, which the caller has to await
    // before letting go.
    flushSave() {
      layout.save()
      return tabs.flushSave()
    },
    cancelSave: tabs.cancelSave,
    /** Others have made, changed or removed files. */
    refreshFiles: refreshTree,
  }
  return { tabs, operations }
}
