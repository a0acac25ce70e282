import { computed, inject, onScopeDispose, ref, watch, type InjectionKey } from 'vue'
import { msg } from '#contracts/i18n/message'
import { documentText } from '#creative-core/document-text'
import { indexMediaSources } from '#creative-core/storyboard/storyboard-assets'
import { bindingOf } from '#creative-core/storyboard/storyboard-bindings'
import { storyboardClips, type OutputKind } from '#creative-core/storyboard/storyboard-clips'
import type { StoryboardShot } from '#creative-core/storyboard/storyboard-document'
import type { StoryboardOperation } from '#creative-core/storyboard/storyboard-shots'
import { addAgentContext } from '#renderer/agent-chat'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeDataFlow } from '#renderer/canvas/core/ports/data-flow'
import { projectTitle } from '#renderer/canvas/editing/project-title'
import { boardOf } from '#renderer/canvas/editing/storyboards/unbind-outputs'
import { useCharacterList } from '#renderer/canvas/node-kit/characters/use-character-list'
import { storyboardNotes } from '#renderer/canvas/node-kit/generation/order-notes'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { translateUi } from '#renderer/i18n'
import { describeError } from '#renderer/kit'
import { getWorkspaceScope } from '#renderer/scope'
import { boardEditing } from './board-editing.ts'
import { boardFields, cellChange, hiddenFieldIds, type BoardField } from './board-fields.ts'
import { boardNodes } from './board-nodes.ts'
import { boardOutputs, unusedAssetsText } from './board-outputs.ts'
import { boardRows, unusedAssets } from './board-rows.ts'
import { namedMedia } from './named-media.ts'
import { titleLine } from './title-line.ts'
import { useStoryboardCommit } from './use-storyboard-commit.ts'

export type StoryboardSheet = ReturnType<typeof useStoryboardSheet>

export const storyboardSheet: InjectionKey<StoryboardSheet> = Symbol('storyboardSheet')

/** Inside a storyboard node. */
export const useSheet = () => inject(storyboardSheet)!

/** In the body of a storyboard node: its board, what follows from it, and all that can be done to it. */
export function useStoryboardSheet({ node, nodeEvent }: NodeContext) {
  const graph = useCanvasGraph()
  const board = computed(() => boardOf(node))
  const { characters } = useCharacterList()
  const ownCharacters = computed(() => {
    const { project } = getWorkspaceScope()
    return characters.value?.filter(({ projectId }) => projectId === project) ?? []
  })
  const media = computed(() =>
    indexMediaSources(namedMedia(graph.nodes.value, ownCharacters.value), node.data.copiedWith),
  )
  const commit = useStoryboardCommit(node, () => media.value)
  const editing = boardEditing(
    commit,
    () => board.value,
    () => media.value,
  )
  const nodes = boardNodes(graph, node, commit)

  /** The last failure, in the reader's language. */
  const issue = ref('')
  const busy = ref(false)
  const tell = (error: unknown) => void (issue.value = describeError(error, '画布操作失败')?.message ?? '')

  /** For what the user does, one thing at a time. Gives nothing where it failed, or another was still running. */
  async function run<Result>(action: () => Promise<Result>) {
    if (busy.value) return
    issue.value = ''
    busy.value = true
    try {
      return await action()
    } catch (error) {
      return tell(error)
    } finally {
      busy.value = false
    }
  }
  const changeShots = (...operations: StoryboardOperation[]) => run(() => editing.updateShots(operations))

  /** The shots that are ticked, in the order in which they were. */
  const selected = ref<string[]>([])
  watch(board, ({ shots }) => {
    const staying = selected.value.filter(id => shots.some(shot => shot.id === id))
    if (staying.length < selected.value.length) selected.value = staying
  })

  /** The field that is being typed in. It loses no focus when the pane is pressed or the window closes. */
  const typing: { keep?: () => unknown; finish?: () => unknown } = {}
  nodeEvent.on('save', () => typing.keep?.()) // agents save as well, and the user goes on
  watch(
    () => node.selected,
    selected => selected || typing.finish?.(),
  )

  const outputs = computed(() => boardOutputs(graph, node.id, board.value))
  const notes = storyboardNotes(graph)
  notes.set(node.id, made => {
    const { kind, key } = bindingOf(made)!
    const clip = storyboardClips(board.value, kind).find(clip => clip.key === key)
    if (!clip || outputs.value.slot(key, kind)?.id !== made.id) return ''
    return unusedAssetsText(unusedAssets(graph, board.value, media.value)([made], clip.shots))
  })
  onScopeDispose(() => notes.delete(node.id))
  function stage(kind: OutputKind) {
    const states = storyboardClips(board.value, kind).map(
      ({ key }) => outputs.value.progress(key, kind).state,
    )
    return { done: states.filter(state => state === 'done').length, all: states.length }
  }
  const connectedScript = () => nodeDataFlow(graph).getTargetValues(node.id, 'script')[0]?.value
  const screenplay = computed(() => board.value.screenplay || documentText(String(connectedScript() ?? '')))
  const title = () => board.value.title || node.data.label
  /** The node's own name only tells from which text it was made. */
  const filmTitle = async () =>
    board.value.title || (await projectTitle()) || titleLine(screenplay.value) || node.data.label
  const goToNode = (key: string, kind: OutputKind) => nodes.focusNode(key, kind).catch(tell)

  return {
    ...editing,
    ...nodes,
    graph,
    node,
    board,
    media,
    issue,
    busy,
    selected,
    typing,
    title,
    run,
    changeShots,
    outputs,
    /** How many pictures and videos there are to be, and how many are done. */
    stages: computed(() => ({ image: stage('image'), video: stage('video') })),
    rows: computed(() => boardRows(graph, node.id, board.value, media.value)),
    videoUnits: computed(() => storyboardClips(board.value, 'video')),
    fields: computed(() => boardFields(board.value)),
    hidden: computed(() => hiddenFieldIds(board.value)),
    screenplay,
    /** What actions work on: the ticked shots, or all. */
    scope: () => (selected.value.length ? [...selected.value] : undefined),
    scopeText: () =>
      translateUi(selected.value.length ? msg`选中的 ${selected.value.length} 镜` : '全部镜头'),
    async editCell(shot: StoryboardShot, field: BoardField, text: string) {
      const changes = cellChange(shot, field, text)
      if (changes) await changeShots({ op: 'update', id: shot.id, changes })
    },
    sendToClipEdit: async () => nodes.sendToClipEdit(await filmTitle()),
    goToNode,
    /** While the view is on its way, the board can be used again. */
    async openShotNode(kind: OutputKind, shotId: string) {
      const key = await run(() => nodes.ensureShotNode(kind, shotId))
      if (key) await goToNode(key, kind)
    },
    askAgent() {
      const name = title() || translateUi('分镜')
      addAgentContext({
        text: translateUi(msg`请根据剧本为「${name}」起草分镜，写进这张分镜表，我审过再生成。`),
      })
    },
  }
}
