import type { WorkspaceFiles } from '#workspace-core/file-types'

/** The text of a canvas; empty when it doesn't mention the node, since parsing all canvases takes long. */
export async function canvasText(files: WorkspaceFiles, project: string, path: string, nodeId: string) {
  const { bytes } = await files.read(path, project)
  const unescaped = /^[\w-]+$/.test(nodeId)
  return unescaped && !bytes.includes(nodeId) ? '' : bytes.toString()
}
