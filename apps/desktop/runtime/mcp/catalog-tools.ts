/*
 * Answers what projects and canvases exist and what a canvas holds, straight from the stored
 * files. Three tools share the helpers above them: a project's file list is filtered down to
 * canvas files, and each canvas is then read, parsed and checked for shape before it is counted or
 * described. The listing tools turn a canvas that can't be read into an entry with a note, while
 * the reading tool throws. Upper bounds keep answers small, and total counts or a truncated mark
 * accompany lists that may be cut.
 */
import type { ExecutableAgentTool } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import { isRecord, type JsonRecord } from '#contracts/json'
import { filterAsync, mapAsync } from '#contracts/sequential'
import { translate } from '#runtime-core/translation'
import type { ToolServices } from '#runtime/services'
import type { WorkspaceListEntry } from '#workspace-core/file-types'
import { PROJECT_TOOL_TEXTS as TOOLS } from './tool-texts.ts'
import { clipNodeData } from './tool-values.ts'

/**
 * Only the two arrays have been checked when a value gets this type. Their members may be
 * anything, which is why readers filter with isRecord first.
 */
type StoredCanvas = { name?: string; nodes: unknown[]; edges: unknown[]; viewport?: unknown }

/**
 * The node bound also stands in the text and in the nodeIds limit of readProjectCanvas, so change
 * them together. A file of exactly 8,388,608 bytes is still read, as the comparisons use "greater
 * than".
 */
const MOST = { projects: 100, canvases: 200, nodes: 160, edges: 400, bytes: 8 * 1024 * 1024 }

/** A look into any project and its canvases, without opening them. */
export function createWorkspaceCatalogTools({ store, toolFiles }: ToolServices): ExecutableAgentTool[] {
  const { files } = toolFiles
  // A check that fails counts as "not a canvas", so one bad file drops out instead of failing the
  // whole listing.
  const isCanvas = (project: string, path: string) => files.isCanvasFile(path, project).catch(() => false)

  const canvasFilesOf = async (project: string) =>
    filterAsync(await files.list(project), ({ path }) => isCanvas(project, path))

  // Malformed JSON throws here, whereas valid JSON of the wrong shape comes back with canvas
  // undefined. Callers rely on that difference to word their messages.
  async function readCanvas(project: string, path: string) {
    const { bytes, revision } = await files.read(path, project)
    const document: unknown = JSON.parse(bytes.toString())
    const isValid = isRecord(document) && Array.isArray(document.nodes) && Array.isArray(document.edges)
    return { revision, canvas: isValid ? (document as StoredCanvas) : undefined }
  }

  async function canvasSummary(project: string, { path, revision, updatedAt, size }: WorkspaceListEntry) {
    const summary = { id: path, name: nameOf(path), revision, updatedAt, size: size || null }
    // Null counts mean "not known", which keeps such a canvas apart from an empty one with 0
    // nodes.
    const uncounted = (note: string) => ({ ...summary, nodeCount: null, edgeCount: null, note })
    // The listed size is compared before reading, so a large file is never loaded just to be
    // counted.
    if (size > MOST.bytes) return uncounted(translate('画布较大，未统计节点数；用 readProjectCanvas 读取'))
    const read = await readCanvas(project, path).catch(() => undefined)
    if (!read?.canvas) return uncounted(translate(read ? '画布文件无效' : '画布文件读取失败'))
    const { name, nodes, edges } = read.canvas
    return { ...summary, name: name || summary.name, nodeCount: nodes.length, edgeCount: edges.length }
  }

  // Cutting before mapping means that at most 200 files are opened for a project.
  const summaries = (project: string, entries: WorkspaceListEntry[]) =>
    mapAsync(entries.slice(0, MOST.canvases), entry => canvasSummary(project, entry))

  return [
    {
      ...TOOLS.listWorkspaceProjects,
      async execute({ includeCanvases }) {
        const all = await store.projects()
        const projects = await mapAsync(all.slice(0, MOST.projects), async project => {
          const entries = await canvasFilesOf(project.id)
          const canvases = includeCanvases === true ? await summaries(project.id, entries) : undefined
          // canvasCount is capped like the list: 250 canvas files give 200. The truncated mark
          // below speaks of projects only.
          return { ...project, canvasCount: Math.min(entries.length, MOST.canvases), canvases }
        })
        return { projects, truncated: all.length > MOST.projects }
      },
    },
    {
      ...TOOLS.listProjectCanvases,
      async execute({ projectId }) {
        const project = await store.project(String(projectId))
        const entries = await canvasFilesOf(project.id)
        return {
          project,
          canvases: await summaries(project.id, entries),
          truncated: entries.length > MOST.canvases,
        }
      },
    },
    {
      ...TOOLS.readProjectCanvas,
      async execute({ projectId, canvasId, nodeIds, includeNodeData }) {
        const project = await store.project(String(projectId))
        const path = String(canvasId)
        if (!(await isCanvas(project.id, path))) throw failure('指定路径不是该项目中的画布')
        // Size is asked for before the content is read, so an oversized file is refused without
        // loading it.
        if ((await files.stat(path, project.id)).size > MOST.bytes)
          throw failure('画布文件过大，已拒绝一次读取；请先用 listProjectCanvases 确认目标', 413)
        const { canvas, revision } = await readCanvas(project.id, path)
        if (!canvas) throw failure('画布文件结构无效')
        // Non-records go first because the next filter destructures each node and would throw on
        // null. Ids are matched before the cut, so a named node in place 500 can still be reached.
        // An empty nodeIds array selects nothing; leaving it out selects from all nodes.
        const nodes = canvas.nodes
          .filter(isRecord)
          .filter(({ id }) => !Array.isArray(nodeIds) || nodeIds.includes(id))
          .slice(0, MOST.nodes)
          .map(node => describeNode(node, includeNodeData !== false))
        // truncated compares the stored total with what is returned, so asking for 2 nodes out of
        // 12 also sets it. Cut edges show by comparing edgeCount with the edges given.
        return {
          project,
          canvas: { id: path, name: canvas.name || nameOf(path), revision },
          nodes,
          edges: canvas.edges.slice(0, MOST.edges),
          viewport: canvas.viewport ?? null,
          nodeCount: canvas.nodes.length,
          edgeCount: canvas.edges.length,
          truncated: canvas.nodes.length > nodes.length,
        }
      },
    },
  ]
}

/**
 * Folders stay in the name: "boards/Main.json" becomes "boards/Main".
 */
const nameOf = (path: string) => path.replace(/\.json$/i, '')

/**
 * A label inside data wins over one on the node itself, and an empty string stands in when neither
 * is set.
 */
const describeNode = ({ id, type, label, position, data }: JsonRecord, withData: boolean) => ({
  id: String(id),
  type: String(type),
  label: (isRecord(data) && data.label) || label || '',
  position: position ?? null,
  data: withData ? clipNodeData(data) : undefined,
})
