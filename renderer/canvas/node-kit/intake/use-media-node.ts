import { PhClipboard, PhUploadSimple } from '@phosphor-icons/vue'
import { ElMessage } from 'element-plus'
import { computed, onScopeDispose, ref } from 'vue'
import { failure } from '#contracts/errors'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { addNodeDeletionGuard } from '#renderer/canvas/core/node/deletion-guards'
import type { MediaValue, TypedValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { translateUi } from '#renderer/i18n'
import { showErrorToast, pickFiles } from '#renderer/kit'
import { isDesktopApp } from '#renderer/local-files'
import { readClipboardMediaFiles, unreadableClipboard } from './clipboard-media.ts'
import { retainNodeMedia } from './library-files.ts'
import {
  assertShown,
  classifyMediaFile,
  withTrueType,
  type MediaKind,
} from '#renderer/canvas/node-kit/media/media-kinds'
import { useNodeChangeGuard } from './node-change-guard.ts'
import { setMediaTools } from './set-media-tools.ts'
import { beginUploadProgress } from './upload-entries.ts'
import { useNodeUpload } from './use-node-upload.ts'

export type MediaNodeOptions = {
  /** Other work of the node, during which it takes no new file. */
  working?: () => boolean
  /** Puts a file that has been stored into the node, where there is more to it than showing it. */
  uploaded?: (media: MediaValue) => void
}

/** What each kind takes, and what it says. */
const kinds = {
  image: {
    takes: ['image'],
    accept: 'image/*',
    upload: '上传本地图片',
    paste: '粘贴剪贴板里的图片',
    wrongKind: '请选择图片文件',
    empty: '图片为空或超过当前工作区允许的大小',
    notOnClipboard: '剪贴板里没有图片',
    tryLater: '图片处理中，请稍后重试',
    stay: '图片处理中，请完成后再切换或刷新节点',
    deleteLater: '图片处理中，请稍后删除节点',
  },
  video: {
    takes: ['video'],
    accept: 'video/*',
    upload: '上传本地视频',
    paste: '粘贴剪贴板里的视频',
    wrongKind: '请选择视频文件',
    empty: '视频不能为空',
    notOnClipboard: '剪贴板里没有视频',
    tryLater: '视频处理中，请稍后重试',
    stay: '视频处理中，请完成后再切换或刷新节点',
    deleteLater: '视频上传中，请稍后删除节点',
  },
  audio: {
    takes: ['audio', 'video'],
    accept: 'audio/*,video/*,.m4a,.aac,.flac,.opus,.aif,.aiff,.caf,.wma,.amr',
    upload: '上传本地音频',
    paste: '粘贴剪贴板里的音频',
    wrongKind: '请选择音频文件',
    empty: '音频为空或超过当前工作区允许的大小',
    notOnClipboard: '剪贴板里没有音频',
    tryLater: '音频处理中，请稍后重试',
    stay: '音频处理中，请完成后再切换或刷新节点',
    deleteLater: '音频上传中，请稍后删除节点',
  },
}

/** The one file that a node holds, and every way in which it comes in: picked, pasted, dropped, or set by an agent. */
export function useMediaNode(
  { node, outputs, nodeEvent, nodeTools }: NodeContext,
  kind: Exclude<MediaKind, 'text'>,
  { working = () => false, uploaded }: MediaNodeOptions = {},
) {
  const rules = kinds[kind]
  const workspaceFiles = useCanvasService('workspaceFiles')
  const guard = useNodeChangeGuard(node)
  const media = computed(() => outputs[kind]?.value as MediaValue | undefined)
  const show = (value: MediaValue) => (outputs[kind] = { dataType: kind.toUpperCase(), value } as TypedValue)

  const { entry, uploading } = useNodeUpload(node, uploaded ?? show)
  const setting = ref(false)
  const busy = computed(() => setting.value || uploading.value)

  async function whileBusy<Result>(work: () => Promise<Result>) {
    setting.value = true
    return work().finally(() => (setting.value = false))
  }

  const fits = (file: File) => rules.takes.includes(classifyMediaFile(file).kind ?? '')
  async function take(given: File) {
    const file = await withTrueType(given)
    if (busy.value || working()) return
    const { mimeType } = classifyMediaFile(file)
    if (!fits(file)) throw failure(rules.wrongKind)
    if (!file.size) throw failure(rules.empty)
    assertShown(file.name, mimeType)
    beginUploadProgress(node.id, file, mimeType)
  }

  const telling = (fill: () => Promise<void>) => () =>
    fill().catch(error => showErrorToast(error, '上传失败'))
  const pick = telling(async () => {
    const [file] = await pickFiles({ accept: rules.accept, multiple: false })
    if (file) await take(file)
  })
  const paste = telling(async () => {
    const file = (await readClipboardMediaFiles().catch(() => [])).find(fits)
    if (file) return take(file)
    if (kind !== 'image' && isDesktopApp()) throw unreadableClipboard() // the desktop hands out only pictures
    ElMessage.warning(translateUi(rules.notOnClipboard))
  })

  nodeTools.register({
    ...setMediaTools[kind],
    execute({ path, mimeType }, { signal }) {
      if (busy.value || working()) throw failure(rules.tryLater, 409)
      return whileBusy(async () => {
        const work = guard({ signal })
        const kept = await retainNodeMedia(workspaceFiles(), node.id, { path, kind, mimeType }, work.signal)
        work.checkSaved(kept.url)
        return show(kept)
      })
    },
  })

  onScopeDispose(
    addNodeDeletionGuard(useCanvasGraph(), ids => {
      if (busy.value && ids.includes(node.id)) throw failure(rules.deleteLater, 409)
    }),
  )
  // a copy without the file that is coming would stay empty
  nodeEvent.on('copy', () => {
    if (busy.value) throw failure(rules.tryLater, 409)
  })
  nodeEvent.on('save', () => {
    if (busy.value) throw failure(rules.stay, 409, { isUnfinished: true })
  })

  return {
    media,
    show,
    entry,
    uploading,
    /** A file is on its way in. */
    busy,
    whileBusy,
    pick,
    /** For the empty node. */
    hints: [
      { key: 'upload', label: rules.upload, icon: PhUploadSimple, run: pick },
      { key: 'paste', label: rules.paste, icon: PhClipboard, run: paste },
    ],
  }
}
