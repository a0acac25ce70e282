import { type JsonRecord, recordOf, recordsOf, sameJson } from '#contracts/json'
import { mayBeCanvas } from '#contracts/workspace/project-layout'
import { validCanvas, type CanvasDocument, type CanvasNode } from './canvas-document.ts'
import {
  canvasMediaPath,
  clearCanvasMediaTask,
  findRemakePart,
  planCanvasMedia,
  type CanvasMediaPlacement,
} from './canvas-media.ts'

/** Puts finished results on a canvas, in place; true when they are there, also from before. */
export function applyCanvasMedia(canvas: unknown, placement: CanvasMediaPlacement) {
  const plan = validCanvas(canvas) && planCanvasMedia(canvas.nodes, placement)
  if (!plan) return false
  const node = canvas.nodes.find(({ id }) => id === placement.nodeId)
  if (!plan.owned || !node?.data) return true

  if (plan.segment) {
    const part = findRemakePart(node, plan.segment)!
    Object.assign(part, {
      output: plan.segment.output,
      completedRequestId: placement.requestId,
      state: 'complete',
    })
    clearCanvasMediaTask(part, placement.requestId)
    delete part.error
    return true
  }
  if (plan.output) node.data.outputs = { ...(node.data.outputs as object), [placement.kind]: plan.output }
  canvas.nodes.push(...plan.additions)
  clearCanvasMediaTask(node.data, placement.requestId)
  return true
}

/** Whether the nodes differ by nothing but results that those before waited for. */
export function haveOnlyResultsCome(before: readonly CanvasNode[], now: readonly CanvasNode[]) {
  const known = new Map(before.map(node => [node.id, node]))
  const requests = before.flatMap(({ data }) => data?.taskRequestId ?? [])
  const reserved = before.flatMap(({ data }) => data?.taskExtraNodeIds ?? [])
  const isResult = ({ id }: CanvasNode) =>
    reserved.includes(id) || requests.some(request => id.startsWith(`${String(request)}-result-`))
  const isSame = (node: CanvasNode, old: CanvasNode) =>
    sameJson(node, old) || (isWaiting(old) && sameJson(withoutResults(node), withoutResults(old)))
  const present = now.filter(({ id }) => known.has(id))
  return (
    present.length === before.length &&
    now.every(node => (known.has(node.id) ? isSame(node, known.get(node.id)!) : isResult(node)))
  )
}

const isWaiting = ({ data = {} }: CanvasNode) =>
  [data, ...recordsOf(recordOf(data.segmentRemakeRun).parts)].some(({ taskRequestId }) => taskRequestId)

function withoutResults({ data, ...node }: CanvasNode) {
  const { outputs: _outputs, segmentRemakeRun: _run, ...others } = data ?? {}
  clearCanvasMediaTask(others, String(others.taskRequestId))
  return { ...node, data: others }
}

/**
 * What a page and another writer both started from, for joining what they have made of it. A result that the other has
 * brought is nobody's edit. Where the page shows something else by now, as after an undo, it counts as having been there:
 * the page's node stays as it is, and whoever fetches what that still waits for finds it a place beside the node.
 */
export function withMissedResults({
  base,
  incoming,
  current,
}: Record<'base' | 'incoming' | 'current', CanvasDocument>): CanvasDocument {
  const nodes = base.nodes.map(node => {
    if (!node.data?.taskRequestId) return node
    const [own, stored] = [incoming, current].map(({ nodes }) => nodes.find(({ id }) => id === node.id))
    const isTaken = own && sameJson(own.data?.outputs, node.data.outputs)
    return isTaken || !stored ? node : withResult(node, recordOf(stored.data?.outputs))
  })
  return { ...base, nodes }
}

/** With those of the outputs that the node waited for: the file of a result is named after its request. */
function withResult(node: CanvasNode, outputs: JsonRecord): CanvasNode {
  const request = String(node.data!.taskRequestId)
  const kinds = Object.keys(outputs).filter(kind => canvasMediaPath(outputs, kind).includes(`/${request}-`))
  if (!kinds.length) return node
  const results = Object.fromEntries(kinds.map(kind => [kind, outputs[kind]]))
  const data = { ...node.data, outputs: { ...recordOf(node.data!.outputs), ...results } }
  clearCanvasMediaTask(data, request)
  return { ...node, data }
}

/** The files of one project. */
export type CanvasFileAccess = {
  list: () => Promise<readonly string[]>
  read: (path: string) => Promise<string>
  write: (path: string, text: string) => Promise<unknown>
}

/** Puts finished results on the canvases of a project; true when one has them. */
export async function patchCanvasMediaFiles(files: CanvasFileAccess, placement: CanvasMediaPlacement) {
  let placed = false
  for (const path of await files.list()) {
    if (!mayBeCanvas(path)) continue
    const file = await readJson(files, path)
    if (!file || !applyCanvasMedia(file.value, placement)) continue
    placed = true
    const text = JSON.stringify(file.value)
    if (text !== file.text) await files.write(path, text)
  }
  return placed
}

async function readJson(files: CanvasFileAccess, path: string) {
  try {
    const text = await files.read(path)
    return { text, value: JSON.parse(text) as unknown }
  } catch {
    return // no canvas that could take the results
  }
}
