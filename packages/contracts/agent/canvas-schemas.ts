// i18n-ignore-file: what is said here is for models.
import { z } from 'zod'

/** What `getCanvasNodes` can tell of a node. */
const NODE_FIELDS = ['label', 'type', 'position', 'geometry', 'ports', 'data', 'outputs'] as const

/**
 * Counts the UTF-8 bytes of the JSON text, quotes and commas included, so a path with Chinese keys
 * reaches it sooner than an ASCII one of equal length. The limits on `path` itself, 64 parts of
 * 256 characters, would let through 16,384 characters.
 */
const MOST_PATH_BYTES = 2048

/**
 * Does not trim, so an id of spaces passes here and ids reach the page exactly as the agent sent
 * them.
 */
const text = (most: number) => z.string().min(1).max(most)
/**
 * Trims before measuring, so outer spaces do not count towards `most`. An empty result passes
 * unless `.min(1)` follows: `renameCanvas` adds it, while `moveCanvas` does not, because an empty
 * folder there means the project root.
 */
const trimmed = (most: number) => z.string().trim().max(most)
/**
 * A missing value becomes `usual`, but one out of range is refused, not clamped: `limit(100, 30)`
 * turns undefined into 30 and fails on 101.
 */
const limit = (most: number, usual: number) => z.int().min(1).max(most).default(usual)
/**
 * `least` is 2 where a single node makes no sense, as in `mergeGroups` and `arrangeNodes`.
 * Duplicates in a batch are not caught here.
 */
const batch = <Item extends z.ZodType>(item: Item, least = 1) => z.array(item).min(least).max(64)

const id = text(256)
/**
 * Zod's numbers exclude NaN and Infinity; negative and fractional coordinates pass.
 */
const position = z.strictObject({ x: z.number(), y: z.number() })
/**
 * May be empty as well as absent, and both stand for the open canvas. `switchCanvas` and
 * `deleteCanvas` use `text(4096)` instead, so that a target has to be named.
 */
const canvasId = z.string().max(4096).optional()
const cursor = z.string().max(4096).optional()
/**
 * An empty list is valid; tools that need at least one node add `.min(1)` themselves.
 */
const someIds = z.array(id).max(20)
const label = trimmed(200).optional()
const offset = z.int().min(0).default(0)
/**
 * Has no default, so a setting left out stays distinct from false. `setCanvasView` relies on this
 * to leave such settings as they are.
 */
const toggle = z.boolean().optional()
const none = z.strictObject({})

/**
 * The `max(7)` on `fields` equals the length of `NODE_FIELDS` and has to grow with it, or a
 * request for all fields would be refused.
 */
const nodeReading = z
  .strictObject({
    canvasId,
    nodeIds: someIds.min(1),
    fields: z.array(z.enum(NODE_FIELDS)).max(7).default(['label', 'type', 'position']),
    dataKeys: someIds.optional(),
    path: z.array(z.string().max(256)).max(64).optional(),
    valueOffset: offset,
    valueLimit: limit(100, 30),
    textOffset: offset,
    textLimit: limit(4000, 1000),
    cursor,
  })
  .superRefine(({ path, textOffset, valueOffset }, context) => {
    // Adding an issue does not end the check, so a path with a wrong first part that is also too
    // long yields two.
    const refuse = (message: string) => context.addIssue({ code: 'custom', path: ['path'], message })
    // Looks at the first part only, as deeper keys depend on the node's data:
    // ["data","promptModel"] passes and ["promptModel"] does not. The field need not be listed in
    // `fields`.
    if (path?.length && !NODE_FIELDS.some(field => field === path[0]))
      refuse(`path[0] must be one of ${NODE_FIELDS.join(', ')}`)
    if (path && new TextEncoder().encode(JSON.stringify(path)).length > MOST_PATH_BYTES)
      refuse(`path JSON must not exceed ${MOST_PATH_BYTES} UTF-8 bytes`)
    // Omitted offsets have become 0 by now and pass. A `textOffset` of 500 without a path is
    // refused, because it would not say which text to continue.
    if (!path && (textOffset > 0 || valueOffset > 0))
      refuse('path is required when textOffset or valueOffset is greater than 0')
  })

/** These change nothing, and so answer also while the user is at work. */
const readSchemas = {
  getCanvas: z.strictObject({
    canvasId,
    include: z
      .array(z.enum(['canvases', 'nodeTypes', 'folders']))
      .max(3)
      .optional(),
    cursor,
    limit: limit(100, 30),
  }),
  findCanvasNodes: z.strictObject({
    canvasId,
    query: z.string().max(200).optional(),
    types: someIds.optional(),
    selectedOnly: toggle,
    parentIds: z.array(id.nullable()).max(20).optional(),
    includeDescendants: z.boolean().default(false),
    cursor,
    limit: limit(100, 30),
  }),
  getCanvasNodes: nodeReading,
  getCanvasEdges: z.strictObject({
    canvasId,
    nodeIds: someIds.optional(),
    direction: z.enum(['incoming', 'outgoing', 'both']).default('both'),
    cursor,
    limit: limit(200, 100),
  }),
  getNodeTools: z.strictObject({
    canvasId,
    nodeIds: someIds.min(1),
    names: someIds.optional(),
    cursor,
    limit: limit(50, 20),
  }),
}

/**
 * A name listed here counts as neither a read nor a panel tool, so `CANVAS_TOOLS` gives it a false
 * `needsNoCanvas` unless its traits say otherwise, as those of `addCanvas` do.
 */
const operationSchemas = {
  duplicateCanvas: z.strictObject({ canvasId, target: text(500) }),
  addCanvas: z.strictObject({ name: trimmed(120).optional() }),
  switchCanvas: z.strictObject({ canvasId: text(4096) }),
  renameCanvas: z.strictObject({ canvasId, name: trimmed(120).min(1) }),
  createCanvasFolder: z.strictObject({ folder: trimmed(200).min(1) }),
  moveCanvas: z.strictObject({ canvasId, folder: trimmed(200) }),
  deleteCanvas: z.strictObject({ canvasId: text(4096) }),
  createAssetFolder: z.strictObject({ folder: trimmed(4096).min(1) }),

  addNode: z.strictObject({ type: z.string().min(1), position: position.optional(), label }),
  deleteNodes: z.strictObject({ nodeIds: batch(id) }),
  moveNodes: z.strictObject({ moves: batch(z.strictObject({ nodeId: id, position })) }),
  renameNodes: z.strictObject({ renames: batch(z.strictObject({ nodeId: id, label: trimmed(200).min(1) })) }),
  connectNodes: z.strictObject({
    connections: batch(
      z.strictObject({
        source: id,
        sourceHandle: z.string().min(1),
        target: id,
        targetHandle: z.string().min(1),
      }),
    ),
  }),
  deleteEdges: z.strictObject({ edgeIds: batch(id) }),
  selectNodes: z.strictObject({ nodeIds: z.array(id) }),
  duplicateNodes: z.strictObject({ nodeIds: batch(id), withEdges: z.boolean().default(true) }),
  groupNodes: z.strictObject({ nodeIds: batch(id), label }),
  ungroupNodes: z.strictObject({ nodeIds: batch(id) }),
  mergeGroups: z.strictObject({ nodeIds: batch(id, 2), label }),
  reparentNodes: z.strictObject({ nodeIds: batch(id), parentId: id.nullable() }),
  resizeGroups: z.strictObject({
    sizes: batch(
      z.strictObject({
        nodeId: id,
        width: z.number().min(120).max(10_000),
        height: z.number().min(80).max(10_000),
        position: position.optional(),
      }),
    ),
  }),
  arrangeNodes: z.strictObject({ nodeIds: batch(id, 2), mode: z.enum(['horizontal', 'vertical', 'grid']) }),
  arrangeCanvas: none,

  fitCanvas: z.strictObject({ nodeIds: z.array(id).optional() }),
  setCanvasView: z.strictObject({
    viewport: z.strictObject({ x: z.number(), y: z.number(), zoom: z.number().min(0.1).max(8) }).optional(),
    snapToGrid: toggle,
    showEdges: toggle,
    showMap: toggle,
    showAssets: toggle,
    handMode: toggle,
  }),
  undoCanvas: none,
  redoCanvas: none,
  copyNodes: z.strictObject({ nodeIds: batch(id), writeSystemClipboard: z.boolean().default(false) }),
  pasteNodes: z.strictObject({ position, command: z.string().max(4096).optional() }),
  importCanvasAssets: z.strictObject({ paths: z.array(text(4096)).min(1).max(20), position }),
  estimateGroup: z.strictObject({ groupId: id }),

  nodeTools: z.strictObject({
    nodeId: id,
    name: z.string().regex(/^node:[a-z][a-zA-Z0-9]{0,63}$/),
    args: z.looseObject({}),
  }),
}

/** These go to the document panel, not to a canvas. */
const panelSchemas = {
  switchPanel: z.strictObject({ panel: z.enum(['canvas', 'document']) }),
  getDocument: none,
  openDocument: z.strictObject({
    path: z.string().max(4096).optional(),
    canvasPath: z.string().max(4096).optional(),
    nodeId: z.string().max(256).optional(),
    handleId: z.string().max(256).optional(),
  }),
  writeDocument: z.strictObject({
    documentId: text(64).describe('原样使用刚读取的 documentId；切换文档、文本输出或重新打开后须重新读取。'),
    text: z.string(),
    expectedText: z.string(),
  }),
  closeDocument: z.strictObject({
    path: z.string().max(500).optional(),
    canvasPath: z.string().max(500).optional(),
    nodeId: z.string().max(256).optional(),
  }),
  moveDocument: z.strictObject({ path: z.string().max(500).optional(), target: text(500) }),
}

/** The arguments of everything that an agent may ask of the page, in the order in which it is told of them. */
export const canvasSchemas = { ...readSchemas, ...operationSchemas, ...panelSchemas }

/** What outside agents may ask beyond one project. */
export const projectSchemas = {
  listProjects: none,
  switchProject: z.strictObject({ projectId: trimmed(256).min(1) }),
}

export type CanvasToolName = keyof typeof canvasSchemas
/**
 * The output side of the schema, with defaults filled in: `limit` is a number here although an
 * agent may leave it out.
 */
export type CanvasToolArguments<Name extends CanvasToolName> = z.output<(typeof canvasSchemas)[Name]>

export type CanvasReadToolName = keyof typeof readSchemas
export type CanvasOperationName = keyof typeof operationSchemas
export type PanelToolName = keyof typeof panelSchemas

/**
 * `Object.hasOwn` keeps inherited names such as 'toString' from passing as tools, which `in` would
 * let through.
 */
export const isCanvasReadTool = (name: string): name is CanvasReadToolName => Object.hasOwn(readSchemas, name)
export const isPanelTool = (name: string): name is PanelToolName => Object.hasOwn(panelSchemas, name)
