/*
 * Answers a request to look at canvas pictures: it asks the open page for the image outputs of
 * some nodes, then has the project files behind them loaded for the model. The node ids come from
 * the arguments or, when no array is given there, from the selection. Too many nodes, no nodes or
 * no pictures end the call early, with a reason in the summary and no pictures.
 */
import type { JsonRecord } from '#contracts/json'
import { flatMapAsync } from '#contracts/sequential'
import { translate } from '#runtime-core/translation'
import { type MediaSource, reviewResult } from './model-media.ts'
import { UNKNOWN_NODE } from './tool-texts.ts'
import { isProjectPath, viewImages } from './workspace-image.ts'

/** Asks the open canvas page. */
type CanvasCall = (name: string, args: JsonRecord) => Promise<unknown>

type NodePage = { nodes?: ReadNode[]; hasMore?: boolean; nextCursor?: string }
type ReadNode = {
  id: string
  outputs?: Record<string, { dataType?: string; value?: { url?: unknown } } | null>
}

const MOST_NODES = 4
const MOST_IMAGES = 8

/** `inspectCanvasImages`: the pictures that nodes give out; without ids, those of the selection. */
export async function inspectCanvasImages(args: JsonRecord, canvasCall: CanvasCall, source: MediaSource) {
  const asked = Array.isArray(args.nodeIds) ? args.nodeIds.map(String) : await selectedNodes(canvasCall)
  if (asked.length > MOST_NODES)
    return reviewResult({ reason: translate('选中内容较多，请按每批 1–4 个节点查看。') })
  if (!asked.length)
    return reviewResult({
      reason: translate('当前没有选中节点。已知目标时用 findCanvasNodes 定位并传 nodeIds。'),
    })

  const found = await knownNodes(canvasCall, asked)
  const outputs = found.flatMap(({ id: nodeId, outputs = {} }) =>
    Object.entries(outputs).flatMap(([outputId, output]) =>
      output?.dataType === 'IMAGE' && isProjectPath(output.value?.url)
        ? { nodeId, outputId, path: output.value.url }
        : [],
    ),
  )
  const nodes = outputs.slice(0, MOST_IMAGES)
  const missingNodeIds = asked.filter(id => !nodes.some(({ nodeId }) => nodeId === id))
  const exists = (id: string) => found.some(node => node.id === id)
  const absent = {
    missingNodeIds,
    unknownNodeIds: asked.filter(id => !exists(id)),
    noImageOutputNodeIds: missingNodeIds.filter(exists),
  }
  if (!nodes.length)
    return reviewResult({ reason: translate('这些节点没有可查看的项目图片输出。'), ...absent })

  // Two nodes may give out the same file. It is loaded once, while nodes still lists both outputs
  // with their path.
  const { items: images, parts } = await viewImages(source, [...new Set(nodes.map(({ path }) => path))])
  // With 11 outputs, 8 are shown and omittedOutputs is 3. A count of 0 spreads to nothing, so the
  // field is then left out.
  const omittedOutputs = outputs.length - nodes.length
  return reviewResult({ nodes, ...absent, ...(omittedOutputs && { omittedOutputs }), images }, parts)
}

/**
 * Asks for one node more than the limit, so five ids are enough to tell the caller that the
 * selection is too large. The loop stops there and doesn't page through the rest.
 */
async function selectedNodes(canvasCall: CanvasCall) {
  const ids: string[] = []
  let page: NodePage = {}
  do {
    const next = page.nextCursor && { cursor: page.nextCursor }
    page = (await canvasCall('findCanvasNodes', {
      selectedOnly: true,
      limit: MOST_NODES + 1,
      ...next,
    })) as NodePage
    ids.push(...(page.nodes ?? []).map(({ id }) => id))
  } while (page.hasMore && ids.length <= MOST_NODES)
  return ids
}

/** The canvas refuses a whole list for one id that it doesn't know. */
async function knownNodes(canvasCall: CanvasCall, nodeIds: string[]): Promise<ReadNode[]> {
  try {
    return ((await canvasCall('getCanvasNodes', { nodeIds, fields: ['outputs'] })) as NodePage).nodes ?? []
  } catch (error) {
    // Only the refusal of an unknown id is handled here; other errors go on to the caller.
    if (!UNKNOWN_NODE.test((error as Error).message)) throw error
    // Four ids with one unknown are asked again as four single calls, and the unknown one yields
    // an empty list. A single id is not split further, which ends the recursion.
    return nodeIds.length > 1 ? flatMapAsync(nodeIds, id => knownNodes(canvasCall, [id])) : []
  }
}
