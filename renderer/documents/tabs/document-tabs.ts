import { until } from '@vueuse/core'
import type { AddPanelOptions, DockviewApi } from 'dockview-vue'
import { computed, shallowReactive, shallowRef, watch } from 'vue'
import { failure, statusOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { createQueue } from '#contracts/in-turn'
import { nodeOf } from '#contracts/workspace/project-layout'
import { documentErrorText, showDocumentError } from '#renderer/documents/document-error'
import { beginWork, type DocumentScope } from '#renderer/documents/document-scope'
import { openDocumentEditContext, type OpenDocument } from '#renderer/documents/editing/open-document'
import type { ProjectFiles } from '#renderer/documents/project-files'
import {
  identityOf,
  resourceOf,
  selectionOf,
  type DocumentLocation,
  type DocumentResource,
  type DocumentSelection,
} from '#renderer/documents/resources'
import {
  openPreferredFileViewer,
  type OpenWithChoice,
  type OpenWithQuestion,
  type ViewerWish,
} from '#renderer/documents/viewers/choose-viewer'

export type DocumentTab = {
  id: string
  /** Two tabs may show one. */
  document: OpenDocument
  /** The next preview in its group takes its place. */
  preview: boolean
  location?: DocumentLocation
}

/** All that it takes to open a tab again. */
export type TabRecord = { id: string; preview: boolean; selection: DocumentSelection; extensionId: string }

export type OpenOptions = Omit<ViewerWish, 'ask'> & {
  signal?: AbortSignal
  preview?: boolean
  id?: string
  /** For an agent, who can't wait for the user to choose a viewer. */
  byAgent?: boolean
  /** The tab in front stays there, if there is one. */
  behind?: boolean
}
export type DocumentTabs = ReturnType<typeof createDocumentTabs>

const REOPEN_LIMIT = 20
const DOCK_WAIT_MS = 4000

export const recordOf = ({ id, preview, document }: DocumentTab): TabRecord => ({
  id,
  preview,
  selection: selectionOf(document.context.resource),
  extensionId: document.extension.id,
})

/** The tabs, and the documents behind them. The dock knows only their ids and titles. */
export function createDocumentTabs(
  scope: DocumentScope,
  project: ProjectFiles,
  ask: ViewerWish['ask'],
  onGone: () => void,
) {
  const tabs = shallowReactive(new Map<string, DocumentTab>())
  const dock = shallowRef<DockviewApi>()
  const activeId = shallowRef<string>()
  const active = computed(() => tabs.get(activeId.value ?? ''))
  const closed: TabRecord[] = []
  const watches = new Map<OpenDocument, () => void>()
  let latestPreview = 0
  const inTurn = createQueue()

  const all = () => [...tabs.values()]
  const documents = () => [...new Set(all().map(({ document }) => document))]
  const tabsOf = (document: OpenDocument) => all().filter(tab => tab.document === document)
  /** A node's text also by its file. */
  const showing = (resource: DocumentResource) =>
    all().filter(({ document: { context } }) => {
      const isItsFile = nodeOf(resource.path) !== undefined && context.sourcePath === resource.path
      return isItsFile || identityOf(context.resource) === identityOf(resource)
    })
  const panelOf = ({ id }: DocumentTab) => dock.value?.getPanel(id)
  /** In which its text is written, once its viewer is there. */
  const fieldOf = (tab: DocumentTab) =>
    panelOf(tab)?.view.content.element.querySelector<HTMLElement>('[contenteditable=true], textarea')
  const inActiveGroup = (tab: DocumentTab) => panelOf(tab)?.group === dock.value?.activeGroup

  function takeDock(api: DockviewApi) {
    api.onDidActivePanelChange(() => (activeId.value = api.activePanel?.id))
    api.onDidLayoutFromJSON(() => (activeId.value = api.activePanel?.id))
    api.onDidRemovePanel(({ id }) => forget(id))
    dock.value = api
  }

  async function waitForDock() {
    if (!(await until(dock).toBeTruthy({ timeout: DOCK_WAIT_MS }))) throw failure('文档编辑器尚未就绪', 409)
  }

  /** Opens run one after another. Gives nothing when the user cancels, or a newer preview has come. */
  async function openSelection(selection: DocumentSelection, options: OpenOptions = {}) {
    let question: OpenWithQuestion | undefined
    // one that is brought back under its id takes nobody's place, and gives way to nobody
    const replaces = options.preview === true && options.id === undefined
    function attempt(answer?: OpenWithChoice) {
      const number = replaces && ++latestPreview
      const answered: ViewerWish['ask'] = async asked => {
        question = asked
        return answer
      }
      const isOvertaken = () => replaces && number !== latestPreview
      return inTurn(() => open(selection, { ...options, replaces, isOvertaken }, answered))
    }
    const opened = await attempt()
    // the user may leave a question open for hours, and nobody else waits for the answer
    const answer = question && (await beginWork(scope, options.signal).step(ask!(question)))
    return answer ? attempt(answer) : opened
  }

  async function open(
    wanted: DocumentSelection,
    options: OpenOptions & { replaces: boolean; isOvertaken: () => boolean },
    ask: ViewerWish['ask'],
  ) {
    const { step } = beginWork(scope, options.signal)
    const { id, preview = false, byAgent, behind, replaces, isOvertaken } = options
    await step(waitForDock())
    const selection = await step(project.ownerOf(wanted, scope.signal))
    const resource = resourceOf(selection, scope.directory)

    const shown = showing(resource).find(inActiveGroup) ?? showing(resource)[0]
    if (shown) {
      const { document } = shown
      if (isOvertaken()) return undefined
      if (id !== undefined && !tabs.has(id) && resource.kind === 'file')
        addTab({ id, document, preview }, { inactive: behind })
      else if (!behind) panelOf(shown)?.api.setActive()
      if (!preview && id === undefined) shown.preview = false
      await step(
        document.ready.catch(error => (document.context.dirty ? Promise.reject(error) : document.load())),
      )
      return document
    }

    // nor does one that comes back ask: an agent may have moved its file
    const canAsk = !byAgent && id === undefined
    const extension = await step(
      openPreferredFileViewer(scope, resource, { ...options, ask: canAsk ? ask : undefined }),
    )
    if (!extension || isOvertaken()) return undefined
    const previews = replaces ? all().filter(tab => tab.preview && inActiveGroup(tab)) : []
    const document = openDocumentEditContext(scope, resource, extension, () => {
      drop(document)
      onGone()
    })
    try {
      const inactive = behind && active.value !== undefined
      addTab({ id: id ?? identityOf(resource), document, preview }, { inactive })
    } catch (error) {
      document.cancelSave()
      throw error
    }
    follow(document)
    // only now: a group without tabs would go, and take its split along
    for (const tab of previews)
      if (tab.document.context.dirty || tab.document.context.error) tab.preview = false
      else await closeTab(tab.id, { reopenable: false }).catch(showDocumentError)
    await step(document.ready)
    return document
  }

  function addTab(tab: DocumentTab, place: Pick<AddPanelOptions, 'position' | 'inactive'> = {}) {
    const { id, document } = tab
    if (tabs.has(id) || panelOf(tab)) throw failure('标签已打开，请重新选择', 409)
    tabs.set(id, shallowReactive(tab))
    const title = document.context.resource.label
    try {
      dock.value!.addPanel({ id, title, component: 'extView', tabComponent: 'editorTab', ...place })
    } catch (error) {
      tabs.delete(id)
      throw error
    }
  }

  function follow(document: OpenDocument) {
    const { context } = document
    function update() {
      for (const tab of tabsOf(document)) {
        if (context.dirty) tab.preview = false
        panelOf(tab)?.api.setTitle(context.resource.label)
      }
    }
    watches.set(
      document,
      watch([() => context.dirty, () => context.resource.label], update, { flush: 'sync' }),
    )
  }

  function forget(id: string) {
    const document = tabs.get(id)?.document
    tabs.delete(id)
    if (!document || tabsOf(document).length) return
    document.cancelSave()
    watches.get(document)?.()
    watches.delete(document)
  }

  /** Closes its tabs without saving. */
  const drop = (document: OpenDocument) => tabsOf(document).forEach(tab => panelOf(tab)?.api.close())

  /** Saves first: a tab whose text can't be saved stays. */
  async function closeTab(id: string, { reopenable = true, signal = scope.signal } = {}) {
    const { step } = beginWork(scope, signal)
    const tab = tabs.get(id)
    if (!tab) return
    const { document } = tab
    if (document.closing) throw failure('文档正在关闭，请稍后再试', 409)
    document.closing = true
    try {
      await step(document.context.flushSave())
      if (reopenable && closed.push(recordOf(tab)) > REOPEN_LIMIT) closed.shift()
      panelOf(tab)?.api.close()
    } finally {
      document.closing = false
    }
  }

  async function reopen() {
    const entry = closed.at(-1)
    if (!entry) return
    await openSelection(entry.selection, { extensionId: entry.extensionId })
    if (closed.includes(entry)) closed.splice(closed.indexOf(entry), 1)
  }

  /** Waits for all, and then fails as the first one did. */
  async function flushSave(chosen = documents()) {
    const results = await Promise.allSettled(chosen.map(({ context }) => context.flushSave()))
    for (const [index, result] of results.entries()) {
      if (result.status === 'fulfilled') continue
      const { label } = chosen[index]!.context.resource
      const reason = documentErrorText(result.reason)
      throw failure(msg`“${label}”未能保存：${reason}`, statusOf(result.reason), { cause: result.reason })
    }
  }

  const cancelSave = () => documents().forEach(document => document.cancelSave())
  scope.signal.addEventListener('abort', () => {
    cancelSave()
    watches.forEach(stop => stop())
  })

  return {
    ...{ dock, active, all, documents, showing, panelOf, fieldOf, takeDock, waitForDock },
    ...{ openSelection, addTab, closeTab, drop, reopen, flushSave, cancelSave },
    get: (id: string) => tabs.get(id),
    /** Once all opens that have begun are over. */
    opened: inTurn.idle,
  }
}
