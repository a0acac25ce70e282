/*
 * Turns what a picker returns into rows of one shape, so that the menu can treat canvases, nodes,
 * outputs and assets alike. For each view, mentionViews holds the texts and a read function, which
 * passes on the parts of the query that its source needs and maps the items to rows. The menu
 * picks the rules by its current view and calls read for every page.
 */
import type { MentionAssetItem } from '#contracts/agent/conversation-requests'
import type {
  MentionNode,
  MentionOutput,
  MentionPage,
  MentionPicker,
  MentionThumbnail,
} from './mention-picker.ts'
import { hasPicture } from './mention-texts.ts'

/**
 * The kind decides what choosing a row does, and the id is what the picker is asked with next: for
 * directories and files it is the path.
 */
export type MentionRow = {
  kind: 'canvas' | 'node' | 'output' | 'directory' | 'file'
  id: string
  name: string
  /** A message key. */
  description: string
  available: boolean
  /** It leads to another list. */
  opens?: boolean
  dataType?: string
  thumbnail?: MentionThumbnail
  /** What a search reads beside the name, in lists that are searched here. */
  words?: string
}

export type MentionView = 'canvases' | 'nodes' | 'outputs' | 'assets'

/**
 * The menu fills in all of it for any view, with empty strings where nothing is chosen; each read
 * takes what it needs.
 */
export type RowQuery = {
  canvasId: string
  nodeId: string
  path: string
  query: string
  cursor?: string
  signal: AbortSignal
}

/**
 * Data types that are missing here get a general word from the row functions.
 */
const typeLabels = new Map(
  Object.entries({
    STRING: '文本',
    INT: '整数',
    FLOAT: '数字',
    BOOLEAN: '布尔值',
    IMAGE: '图片',
    MASK: '遮罩',
    VIDEO: '视频',
    AUDIO: '音频',
    FILE: '文件',
  }),
)

type ViewRules = {
  placeholder: string
  empty: string
  /** The source searches it, page by page; the other lists come whole. */
  paged?: true
  read: (picker: MentionPicker, query: RowQuery) => Promise<MentionPage<MentionRow>>
}

/** The four lists of the mention menu. */
export const mentionViews: Record<MentionView, ViewRules> = {
  canvases: {
    placeholder: '搜索其他画布',
    empty: '暂无其他画布',
    // The canvas in front is left out, since its nodes have a scope of their own. The query isn't
    // passed on: this list is searched in the menu.
    read: async (picker, { signal }) => ({
      items: (await picker.canvases({ signal }))
        .filter(({ id }) => id !== picker.currentCanvasId())
        .map(canvasRow),
    }),
  },
  nodes: {
    placeholder: '搜索节点名称或 ID',
    empty: '当前画布暂无节点',
    paged: true,
    // Without a canvas the list is simply empty, and the picker isn't asked.
    read: async (picker, { canvasId, query, cursor, signal }) =>
      canvasId ? asRows(await picker.nodes({ canvasId, query, cursor, signal }), nodeRow) : { items: [] },
  },
  outputs: {
    placeholder: '搜索该节点的输出',
    empty: '该节点暂无可用输出',
    read: async (picker, { canvasId, nodeId, signal }) => ({
      items: (await picker.outputs({ canvasId, nodeId, signal })).map(outputRow),
    }),
  },
  assets: {
    placeholder: '搜索素材',
    empty: '暂无素材',
    paged: true,
    read: async (picker, { path, query, cursor, signal }) =>
      asRows(await picker.assets({ path, query, cursor, signal }), assetRow),
  },
}

/**
 * Keeps the page's nextCursor beside the converted items, without which the menu couldn't read on.
 */
const asRows = <Item>(page: MentionPage<Item>, row: (item: Item) => MentionRow) => ({
  ...page,
  items: page.items.map(row),
})

const canvasRow = ({ id, name }: { id: string; name: string }): MentionRow => ({
  kind: 'canvas',
  id,
  name,
  words: id,
  description: '画布',
  available: true,
  opens: true,
})

/**
 * A node with 3 outputs opens the list of them; with one or none it doesn't open, and choosing it
 * goes straight for its available output.
 */
const nodeRow = (node: MentionNode): MentionRow => ({
  ...node,
  kind: 'node',
  description: typeLabels.get(node.dataType) ?? '节点',
  opens: node.outputCount > 1,
})

/**
 * The preview counts as words, so that an output is also found by its content.
 */
const outputRow = (output: MentionOutput): MentionRow => ({
  ...output,
  kind: 'output',
  words: output.preview,
  description: typeLabels.get(output.dataType) ?? '数据',
})

/**
 * A directory can always be entered, while a file can be chosen only if it has a data type.
 */
function assetRow(item: MentionAssetItem): MentionRow {
  const { type: kind, path: id, name } = item
  if (item.type === 'directory')
    return { kind, id, name, description: '文件夹', available: true, opens: true }
  const { dataType, mimeType } = item
  // The url of the thumbnail is the path of the file, not an address made for it.
  const thumbnail = hasPicture(dataType)
    ? { url: id, mimeType: mimeType || 'application/octet-stream' }
    : undefined
  const description = typeLabels.get(dataType) ?? '文件'
  return { kind, id, name, dataType, thumbnail, description, available: Boolean(dataType) }
}
