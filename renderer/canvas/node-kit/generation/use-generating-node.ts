import { computed, nextTick, ref, watch } from 'vue'
import { failure } from '#contracts/errors'
import { arrangeLine, promptModelFromText, promptModelToText } from '#creative-core/prompt-model'
import { selectOnly, useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { inDocumentView } from '#renderer/canvas/core/graph/document-views'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { nodeSelector } from '#renderer/canvas/editing/placing/show-nodes'
import type { ReferenceType } from '#renderer/canvas/node-kit/intake/import-files'
import { assertShown, classifyMediaFile, withTrueType } from '#renderer/canvas/node-kit/media/media-kinds'
import { beginUploadProgress } from '#renderer/canvas/node-kit/intake/upload-entries'
import { useNodeUpload } from '#renderer/canvas/node-kit/intake/use-node-upload'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { awaitField, takeTyped } from '#renderer/keys'
import { showNodeErrorNotice, pickFiles } from '#renderer/kit'
import { plainly } from '#renderer/markdown'
import { tellPage } from '#renderer/page'
import { useAutoMentions } from './references/use-auto-mentions.ts'
import { storedPrompt, useNodeReferences } from './references/use-node-references.ts'
import { useReferencePick } from './references/use-reference-pick.ts'

export type GeneratingNode = ReturnType<typeof useGeneratingNode>

const kinds = {
  image: {
    dataType: 'IMAGE',
    wrongKind: '请选择图片文件',
    empty: '图片为空或超过当前工作区允许的大小',
    notReplaced: '图片替换失败',
  },
  video: {
    dataType: 'VIDEO',
    wrongKind: '请选择视频文件',
    empty: '视频为空或超过当前工作区允许的大小',
    notReplaced: '视频替换失败',
  },
} as const

/**
 * What a node that generates has, whatever it makes: a prompt with its references, and one result that a file can
 * replace. Comes before the node's data gets its defaults.
 */
export function useGeneratingNode(context: NodeContext, kind: keyof typeof kinds) {
  const { node, outputs } = context
  const { dataType, ...words } = kinds[kind]
  const graph = useCanvasGraph()
  const isNew = node.data.promptModel === undefined
  const references = useNodeReferences(context)
  const show = (value: MediaValue) => (outputs[kind] = { dataType, value })

  /** The caret belongs into the prompt: in a new node, there's nothing else to do. */
  const writing = ref(isNew)
  watch(
    () => node.selected,
    selected => {
      if (selected) return
      writing.value = false
      addText(plainly(takeTyped(nodeSelector(node.id)))) // the user was faster than the field
    },
    { immediate: true },
  )

  function addText(text: string) {
    if (!text) return
    const [lines, [first = [], ...others]] = [storedPrompt(node), promptModelFromText(text)]
    const promptModel = [...lines.slice(0, -1), arrangeLine([...(lines.at(-1) ?? []), ...first]), ...others]
    Object.assign(node.data, { promptModel, prompt: promptModelToText(promptModel) })
  }

  /** Opens the prompt for writing. */
  async function write() {
    selectOnly(graph, [node])
    awaitField(nodeSelector(node.id))
    writing.value = false
    await nextTick()
    writing.value = true
  }

  async function replace(isBusy: () => boolean) {
    const [picked] = await pickFiles({ accept: `${kind}/*`, multiple: false })
    const file = picked && (await withTrueType(picked))
    if (!file || isBusy()) return
    const found = classifyMediaFile(file)
    if (found.kind !== kind) throw failure(words.wrongKind)
    if (!file.size) throw failure(words.empty)
    assertShown(file.name, found.mimeType)
    beginUploadProgress(node.id, file, found.mimeType)
  }

  return {
    kind,
    node,
    references,
    connectFromPrompt: useAutoMentions(context, references, isNew),
    picking: useReferencePick(node, references),
    media: computed(() => outputs[kind]?.value as MediaValue | undefined),
    show,
    ...useNodeUpload(node, show),
    writing,
    write,
    /** Asks for files that the result is to be made from; of any kind that the node takes, when none is named. */
    addReferences(accept?: readonly ReferenceType[]) {
      if (!inDocumentView(graph, node)) selectOnly(graph, [node])
      tellPage('quor-canvas-add-reference', { nodeId: node.id, accept })
    },
    replace: (isBusy: () => boolean) =>
      replace(isBusy).catch(error => showNodeErrorNotice(error, words.notReplaced)),
  }
}
