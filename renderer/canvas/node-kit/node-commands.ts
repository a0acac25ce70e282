/*
 * Defines the commands for one selected node: downloading its file, showing it in the system, and
 * copying its path, its content or the node itself. Apart from copying the node, each reads the
 * selection afresh through content(), once in `applies` and again in `run`. The non-null
 * assertions in `run` therefore rely on `applies` having held for the same selection.
 */
import { ElMessage } from 'element-plus'
import type { CanvasCommand, OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { isTypedValue, type MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { downloadName } from '#renderer/canvas/editing/download-nodes'
import { copyNodes } from '#renderer/canvas/editing/copying/copy-nodes'
import { copyPicture } from '#renderer/canvas/node-kit/media/copy-picture'
import { createScopedWorkspaceFileClient, isPlainWorkspacePath, workspaceRef } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { copyText } from '#renderer/kit'
import { copyLocalPath, isDesktopApp, revealLabel, revealLocalPath } from '#renderer/local-files'

/** What the one selected node holds: a text, or a file. */
function content({ graph }: OpenCanvas) {
  const [node, ...others] = graph.getSelectedNodes.value
  // With two or more nodes selected, or none, there are no outputs, so text and media are both
  // undefined and the commands that need them don't apply.
  const outputs = others.length ? [] : Object.values(node?.data.outputs ?? {}).filter(isTypedValue)
  // A blank text counts as none: an output of two spaces is passed over. The text that is found is
  // returned untrimmed.
  const text = outputs.find(({ dataType, value }) => dataType === 'STRING' && String(value).trim())?.value
  const media = outputs.find(({ value }) => typeof value === 'object')?.value
  const { type, data: { label = '' } = {} } = node ?? {}
  return { text: text as string | undefined, media: media as MediaValue | undefined, type, label }
}

function file(canvas: OpenCanvas) {
  const url = content(canvas).media?.url
  // Gives undefined in a browser and for media outside the workspace, which is what hides the two
  // commands for local paths.
  return isDesktopApp() && isPlainWorkspacePath(url) ? workspaceRef(url!) : undefined
}

const isPicture = (media?: MediaValue) => media?.mimeType.startsWith('image/') === true
const files = ({ directory }: OpenCanvas) => createScopedWorkspaceFileClient(directory())
const tell = (done: string) => ElMessage.success(translateUi(done))

/** What can be done with a single node beside editing it. */
export const nodeCommands: readonly CanvasCommand[] = [
  {
    id: 'download',
    label: '下载',
    applies: canvas => content(canvas).media !== undefined,
    async run(canvas) {
      const { media, type, label } = content(canvas)
      const { url: path, mimeType: mime } = media!
      const client = isPlainWorkspacePath(path) ? files(canvas) : undefined
      // When the file's record can't be read, the download still goes ahead, named from the label,
      // type, path and mime type alone.
      const stored = await client?.stat(path, canvas.signal()).catch(() => undefined)
      // Media outside the workspace has no client, so its own address serves as the link.
      const [href, download] = [client?.url(path) ?? path, downloadName({ label, type, path, mime }, stored)]
      Object.assign(document.createElement('a'), { href, download }).click()
    },
  },
  {
    id: 'reveal',
    get label() {
      return revealLabel()
    },
    applies: canvas => file(canvas) !== undefined,
    run: canvas => revealLocalPath(file(canvas)!),
    failed: '无法定位文件',
  },
  {
    id: 'copyLocalPath',
    label: '复制文件路径',
    applies: canvas => file(canvas) !== undefined,
    async run(canvas) {
      await copyLocalPath(file(canvas)!)
      tell('已复制文件路径')
    },
    failed: '无法定位文件',
  },
  {
    id: 'copyNode',
    label: '复制节点',
    alone: true,
    async run({ graph, directory, signal }) {
      await copyNodes(graph, graph.getSelectedNodes.value, { directory: directory(), signal: signal() })
      tell('已复制，可在其他画布粘贴')
    },
    failed: '节点复制失败',
  },
  {
    id: 'copyContent',
    label: '复制到剪贴板',
    applies(canvas) {
      const { text, media } = content(canvas)
      return text !== undefined || isPicture(media)
    },
    async run(canvas) {
      const { text, media } = content(canvas)
      // A picture wins when the node holds both. Otherwise `applies` has made sure that there is a
      // text.
      if (isPicture(media)) await copyPicture(await files(canvas).read(media!.url, canvas.signal()))
      else await copyText(text!)
      tell('已复制到剪贴板')
    },
    failed: '复制失败',
  },
]
