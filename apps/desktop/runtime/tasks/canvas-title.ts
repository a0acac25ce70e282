import { isRecord, parseJson, trimmed } from '#contracts/json'
import { mayBeCanvas } from '#contracts/workspace/project-layout'
import { validCanvas } from '#creative-core/canvas-document'
import { canvasMediaNodeId } from '#creative-core/canvas-media'
import type { WorkspaceFiles } from '#workspace-core/file-types'
import { canvasText } from './canvas-text.ts'
import type { GenerationTaskRecord } from './task-record.ts'

const MAX_CANVAS_BYTES = 16 * 1024 * 1024

/** What the user called the node that ordered the task; empty when it has no name of its own. */
export async function canvasTitle(files: WorkspaceFiles, task: GenerationTaskRecord, signal: AbortSignal) {
  const nodeId = canvasMediaNodeId(task.directory)
  const labels = new Set<string>()
  if (!nodeId) return ''
  for (const { path, size } of await files.list(task.project_id)) {
    if (!mayBeCanvas(path) || size > MAX_CANVAS_BYTES || signal.aborted) continue
    const canvas = parseJson(await canvasText(files, task.project_id, path, nodeId).catch(() => ''))
    const node = validCanvas(canvas) ? canvas.nodes.find(({ id }) => id === nodeId) : undefined
    const { label, taskRequestId } = isRecord(node?.data) ? node.data : {}
    const title = trimmed(label)
    if (taskRequestId === task.request_id) return title
    if (title && taskRequestId === undefined) labels.add(title)
  }
  const [only = ''] = labels
  return labels.size === 1 ? only : ''
}
