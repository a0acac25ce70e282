import type { DocumentPanelState } from '#contracts/agent/canvas-messages'
import { canvasSchemas, type CanvasToolArguments, type PanelToolName } from '#contracts/agent/canvas-schemas'
import { failure } from '#contracts/errors'
import { recordOf, type JsonRecord } from '#contracts/json'
import { parseToolArguments } from '#renderer/canvas/node-kit/functions/tool-arguments'
import { assertNobodyWrites, isBusyIn } from '#renderer/keys'
import { waitFor } from './wait-for.ts'

export type WorkspacePanel = 'canvas' | 'document'

/** What a project shows: its canvases or its documents. */
export type WorkspacePanels = {
  current: () => WorkspacePanel
  /** Whether that panel shows now. */
  switchTo: (panel: WorkspacePanel) => Promise<boolean>
  /** Brings the documents in, behind the canvas unless they show. */
  load: () => Promise<void>
  /** Nothing until they have loaded; from then on also while they are behind. */
  documents: () => DocumentPanel | undefined
}

type DocumentToolName = Exclude<PanelToolName, 'switchPanel'>

/** What agents and the page's state need of the documents. `state` and `getRetainedPaths` are watched. */
export type DocumentPanel = {
  [Name in DocumentToolName]: (args: CanvasToolArguments<Name>, signal: AbortSignal) => Promise<unknown>
} & {
  /** What is selected now, without its text and without waiting for it. */
  state: () => DocumentPanelState | null
  getRetainedPaths: () => string[]
  flushSave: () => Promise<void>
  cancelSave: () => void
}

export async function callPanelTool(
  panels: WorkspacePanels,
  name: PanelToolName,
  args: JsonRecord,
  signal: AbortSignal,
) {
  const checked = await parseToolArguments(name, canvasSchemas[name], args)
  if (name === 'switchPanel') return switchPanel(panels, (checked as CanvasToolArguments<typeof name>).panel)
  await panels.load()
  const documents = await waitFor(panels.documents, signal)
  const answer = await documents[name](checked as never, signal)
  signal.throwIfAborted()
  // what was refused, or has found nothing to do, leaves the user where they are; so does all of it while they write there
  const hasActed = name !== 'getDocument' && recordOf(answer).closedViews !== 0
  if (hasActed && !isBusyIn(makingWay()) && !(await panels.switchTo('document')))
    throw failure('文档面板无法打开', 409)
  return name === 'openDocument' ? documents.getDocument({}, signal) : answer
}

async function switchPanel(panels: WorkspacePanels, panel: WorkspacePanel) {
  if (panel !== panels.current()) assertNobodyWrites(makingWay())
  if (!(await panels.switchTo(panel))) throw failure('面板切换失败，请检查文档是否保存成功', 409)
  return { panel: panels.current() }
}

/** What the user writes in the chat stays in sight before both panels; all else makes way. */
const makingWay = () =>
  document.activeElement?.closest('#agentPanel') ? null : document.querySelector('.canvas-app')
