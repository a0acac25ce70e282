import { computed, shallowReactive, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { Box, Size } from '#renderer/canvas/core/graph/box'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasWork, type CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import type { ClosingReason } from '#renderer/canvas/editing/placing/open-editors'
import { showMade } from '#renderer/canvas/editing/placing/show-nodes'
import { useNewMediaBlock } from '#renderer/canvas/editing/use-new-media-block'
import type { OutputChoice } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { useNodeSecondaryTools } from '#renderer/canvas/node-kit/tool-actions/secondary-tools'
import type { GenerationClient } from '#renderer/generation'
import { showNodeErrorNotice, useKept } from '#renderer/kit'
import type { MarkMode, Marks, RegionKind } from './marks/marks.ts'
import type { PanoramaPreview } from '#renderer/canvas/tools/image-stages/panorama-view'
import { readSource, SOURCE_CHANGED } from './source-picture.ts'

/** How a region is to be redrawn. */
export type RegionConfig = OutputChoice & { providerId: string; modelId: string; prompt: string }

/** What the two kinds of nodes with a picture do differently. */
export type PictureHost = {
  client: GenerationClient
  image: () => MediaValue | undefined
  /** The node itself is at work. */
  busy: () => boolean
  /** How the model for a redraw takes its region. */
  regionEdit: () => RegionKind | null | undefined
  inpaintAllowed: () => boolean
  /** Takes the settings for erasing; the user draws the region next. */
  prepareErase: (config: RegionConfig) => unknown
}

/** The tool that is open on a picture, with what it keeps while it is. */
export type OpenTool = {
  /** The id of its tool action. */
  id: string
  /** Of the picture, for tools that work in its pixels. */
  size?: Size
  marks?: Marks
  /** Gives what is drawn when a region is to be of another kind. */
  newMarks?: (mode: MarkMode, size: Size) => Marks
  preview?: PanoramaPreview
  /** What it has laid around the picture, in the canvas's units. */
  frame?: Box
}

/** What the view of a tool is given. */
export type ToolProps = { picture: Picture; tool: OpenTool }

export type WorkOptions = {
  signal?: AbortSignal
  /** Why it can't begin while there's no picture, or other work. A translation key. */
  refusal?: string
}

export type Picture = ReturnType<typeof usePicture>

/** The user may need to see more of the canvas for these. */
const STAY_ON_MOVE = ['image:crop', 'image:outpaint', 'image:mark', 'image:inpaint']

/** A node's picture as its tools see it: one of them is open at a time, and one piece of work runs. */
export function usePicture({ node }: NodeContext, host: PictureHost) {
  const graph = useCanvasGraph()
  const files = useCanvasService('workspaceFiles')
  const beginWork = useCanvasWork()
  const tool = shallowRef<OpenTool>()
  const running = shallowRef<AbortController>()
  const working = computed(() => running.value !== undefined)
  const busy = computed(() => working.value || host.busy())

  /** Fails at its next step when the node has another picture by then, or is at work itself. */
  async function work<T>(task: (work: CanvasWork) => Promise<T>, { signal, refusal }: WorkOptions = {}) {
    if (busy.value || !host.image()) throw failure(refusal ?? SOURCE_CHANGED, 409)
    const own = (running.value = new AbortController())
    try {
      return await task(
        beginWork({
          nodes: [node],
          unchanged: () => [host.image(), host.busy()],
          message: SOURCE_CHANGED,
          signal: signal ? AbortSignal.any([signal, own.signal]) : own.signal,
        }),
      )
    } finally {
      running.value = undefined
    }
  }

  /** By the tools that keep something. */
  const forgets = new Map<string, () => void>()

  const dismiss = () => void (tool.value = undefined)
  function end() {
    forgets.get(tool.value?.id ?? '')?.()
    dismiss()
  }
  /** One that is at work stays, and so does one with something drawn that is only pressed beside. */
  function close(reason?: ClosingReason) {
    const stays =
      reason === 'view' ? STAY_ON_MOVE.includes(tool.value!.id) : reason && tool.value!.marks?.hasMarks.value
    if (!busy.value && !stays) dismiss()
  }
  const secondaryTools = useNodeSecondaryTools(node.id)
  secondaryTools.register({ open: () => tool.value !== undefined, close, frame: () => tool.value?.frame })
  watch(() => host.image()?.url, dismiss)

  /** Work that the user has asked for, and is told of when it fails. Gives nothing then. */
  const attempt = <T>(failed: string, task: (work: CanvasWork) => Promise<T>) =>
    work(task).catch(error => showNodeErrorNotice(error, failed) as undefined)

  return {
    ...host,
    node,
    graph,
    files,
    batch: useCanvasService('batchCanvasHistory'),
    addMedia: useNewMediaBlock(),
    models: () => host.client.getMediaModels(),
    anchor: secondaryTools.anchor,
    /** The places in the node's frame for a tool's own bars, while the frame shows them. */
    bars: shallowReactive<{ top?: Element | null; bottom?: Element | null }>({}),

    tool,
    open: (opened: OpenTool) => (tool.value = shallowReactive(opened)),
    /** The open one's view tells of itself. */
    note: (news: Partial<OpenTool>) => void (tool.value && Object.assign(tool.value, news)),
    close: () => close(),
    /** Closes the tool, also while it is at work. */
    dismiss,
    /** Closes the tool, whose work is done or no longer wanted. */
    end,
    /** What a tool keeps from one opening to the next, for as long as the node has this picture. */
    keep<Fields extends object>(toolId: string, usual: Fields) {
      const kept = useKept(`${node.id} ${toolId}`, usual, host.image()?.url)
      forgets.set(toolId, kept.forget)
      return kept
    },

    working,
    busy,
    work,
    stop: () => running.value?.abort(),
    /** Lends the decoded picture to a task. */
    async withSource<T>(work: CanvasWork, task: (image: ImageBitmap) => Promise<T>) {
      const image = await readSource(files(), host.image()!, work)
      try {
        return await task(image)
      } finally {
        image.close()
      }
    },
    attempt,
    /** Attempts a tool's last step: then the tool closes, and the node that has been made is shown. */
    async finish(failed: string, task: (work: CanvasWork) => Promise<{ nodeId: string }>) {
      const made = busy.value ? undefined : await attempt(failed, task)
      if (!made) return
      end()
      await showMade(graph, node.id, [made.nodeId])
    },
  }
}
