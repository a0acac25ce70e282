import type { ServerResponse } from 'node:http'
import type { CanvasFileView, CanvasPageState } from '#contracts/agent/canvas-messages'
import { toolWorkspaceStatePaths } from '#contracts/agent/canvas-messages'
import { failure } from '#contracts/errors'
import { createLostPages, type PageView, viewOfLost } from './lost-pages.ts'
import { PageConnection, type PageIdentity, type Wire } from './page-connection.ts'

export type PageLine = ReturnType<typeof createPageLine>

/** What the calls of a page fail with that has gone by itself. */
export const PAGE_GONE = '画布连接已断开'

/**
 * The main process's end of the line to the open pages, for whoever has them do something: who is connected, what each
 * says of itself, its calls, and the files that one may still hold that was lost.
 */
export function createPageLine({ opened }: { opened?: (project: string) => unknown } = {}) {
  const connections = new Set<PageConnection>()
  const lost = createLostPages()
  const retiredDocuments = new Set<string>()

  function drop(connection: PageConnection, reason: unknown = failure(PAGE_GONE, 409)) {
    if (!connections.delete(connection)) return
    if (!connection.retired) lost.keep(connection)
    connection.close(reason)
  }

  return {
    /** In the order in which they came. */
    all: () => [...connections],
    drop,

    connect(page: PageIdentity, response: ServerResponse, wire: Wire) {
      const connection = new PageConnection(page, response, wire)
      connections.add(connection)
      response.once('close', () => drop(connection))
      void opened?.(page.project)
      return connection
    },

    /** Files have come there, or agents have changed some. Only the app's own pages hear of it. */
    tellOfFiles(project: string) {
      for (const connection of connections)
        if (connection.page.key && connection.page.project === project) connection.send({ type: 'files' })
    },

    report(connection: PageConnection, revision: number, state: CanvasPageState) {
      if (revision <= connection.revision) return
      Object.assign(connection, { revision, state })
      if (state.ready) lost.isBack(connection.page, state.executingCalls)
    },

    /** The page says that a call has ended whose result was lost. */
    settle(page: PageView, callId: string, outcome: { error: string }) {
      for (const connection of connections)
        if (isSameView(connection.page, page)) connection.finish(callId, outcome)
      lost.settle(page, callId)
    },

    /** Whether a page that was lost may still be working in the project. */
    awaitsConfirmation: (owner: string, project: string) =>
      lost.all().some(({ page, calls }) => calls.size && page.owner === owner && page.project === project),

    fileViews(project: string, owner: string): CanvasFileView[] {
      const isMeant = ({ page }: { page: PageIdentity }) => page.project === project && page.owner === owner
      return [
        ...[...connections]
          .filter(connection => isMeant(connection) && !connection.retired)
          .map(({ state, running }) => ({
            paths: toolWorkspaceStatePaths(state),
            uncertain: !state?.ready,
            busy: running.length > 0,
          })),
        ...lost.all().filter(isMeant).map(viewOfLost),
      ]
    },

    isRetired: ({ retired, page }: PageConnection) => retired || retiredDocuments.has(page.documentId),

    /** A page document is being replaced: nothing that it says counts any more. */
    retireDocument(documentId: string) {
      if (documentId) retiredDocuments.add(documentId)
    },

    /** Its requests have ended, so it can no longer change a file. */
    finishDocument(documentId: string) {
      if (!documentId) return
      lost.forget(page => page.documentId === documentId)
      for (const connection of connections)
        if (connection.page.documentId === documentId) connection.retired = true
      retiredDocuments.delete(documentId)
    },

    /** Lets go of what lost pages have left that can no longer change anything. */
    forget: lost.forget,
  }
}

const isSameView = (one: PageView, other: PageView) =>
  one.owner === other.owner && one.project === other.project && one.viewId === other.viewId
