/*
 * Keeps the state of the mention menu: where it stands, what it has loaded, what is ticked and
 * what is under way. A change of place, canvas or paged search, and opening or closing, runs
 * startOver, which ends the work of the old list and schedules loadMore. Choosing a row either
 * moves the place, ticks an output or asks the picker for a mention, which goes to the select
 * callback. All requests carry the signal of the current work, so that a late answer can't reach a
 * list it wasn't meant for.
 */
import { computed, onScopeDispose, reactive, ref, shallowRef, watch, type Ref } from 'vue'
import type { AgentMention } from '#contracts/agent/chat-message'
import { failure } from '#contracts/errors'
import { describeError } from '#renderer/kit'
import { nextTurn } from '#renderer/page'
import type { MentionPicker } from './mention-picker.ts'
import { mentionViews, type MentionRow, type MentionView } from './mention-rows.ts'

export type MentionScope = 'current' | 'other' | 'assets'

/** Where in the project the menu stands. `trail` holds the folders that were entered, the innermost last. */
type Place = { scope: MentionScope; canvas?: MentionRow; node?: MentionRow; trail: MentionRow[] }

/** Between the last key and the search. */
const TYPING = 180

/** Walks the canvases and files of a project, down to something that can be mentioned. */
export function useMentionMenu(
  picker: MentionPicker,
  open: Readonly<Ref<boolean>>,
  select: (chosen: AgentMention[]) => void,
) {
  // Replaced as a whole by go, never changed in place: a shallow ref wouldn't notice that.
  const place = shallowRef<Place>({ scope: 'current', trail: [] })
  const search = ref('')
  const loaded = shallowRef<MentionRow[]>([])
  const ticked = ref<string[]>([])
  // The cursor is where the next page begins; it is empty before the first page and after the
  // last.
  const state = reactive({ loading: false, loadError: '', selecting: false, selectError: '', cursor: '' })
  /** Ends with every change of what is listed, and with it all that was begun for that list. */
  let work = new AbortController()

  // The chosen node counts before the canvas: in scope "other" the view goes from canvases to
  // nodes to outputs as the two get filled.
  const view = computed((): MentionView => {
    const { scope, canvas, node } = place.value
    if (scope === 'assets') return 'assets'
    return node ? 'outputs' : scope === 'other' && !canvas ? 'canvases' : 'nodes'
  })
  const rules = computed(() => mentionViews[view.value])
  const canvasId = computed(() =>
    place.value.scope === 'current' ? picker.currentCanvasId() : (place.value.canvas?.id ?? ''),
  )
  const rows = computed(() => {
    // Paged lists were searched by their source, which may match more than the name, so nothing is
    // filtered out here.
    const wanted = rules.value.paged ? '' : search.value.trim().toLocaleLowerCase()
    return loaded.value.filter(({ name, words }) => `${name} ${words}`.toLocaleLowerCase().includes(wanted))
  })

  // For lists that come whole the last source is a constant, so typing filters the rows without
  // loading them again.
  watch([open, place, canvasId, () => rules.value.paged && search.value], startOver)
  // the next mention is looked for where this one was, but not among the same node's outputs
  watch(open, isOpen => isOpen || go({ node: undefined }))
  onScopeDispose(() => work.abort())

  function startOver() {
    // Must come before the new controller: aborting the old one also clears its timer, if loading
    // hasn't begun.
    work.abort()
    work = new AbortController()
    loaded.value = []
    ticked.value = []
    Object.assign(state, {
      loading: open.value,
      loadError: '',
      selecting: false,
      selectError: '',
      cursor: '',
    })
    if (!open.value) return
    // Typing waits for a pause, and each further key starts the wait anew; opening or moving loads
    // without that delay.
    const timer = setTimeout(loadMore, search.value ? TYPING : 0)
    work.signal.onabort = () => clearTimeout(timer)
  }

  async function loadMore() {
    const { signal } = work
    const { node, trail } = place.value
    // Taken once, so that every page read in this call answers the same question, whatever changes
    // meanwhile.
    const asked = {
      canvasId: canvasId.value,
      nodeId: node?.id ?? '',
      path: trail.at(-1)?.id ?? '',
      query: search.value,
      signal,
    }
    state.loading = true
    try {
      let page = await rules.value.read(picker, { ...asked, cursor: state.cursor })
      // An empty page isn't the end while it has a nextCursor. Reading goes on until there is
      // something to show, with a turn given up in between in which the list may change.
      while (!page.items.length && page.nextCursor) {
        await nextTurn()
        signal.throwIfAborted()
        page = await rules.value.read(picker, { ...asked, cursor: page.nextCursor })
      }
      // A picker may answer in spite of the abort; its rows must not be added to the new list.
      signal.throwIfAborted()
      loaded.value = [...loaded.value, ...page.items]
      state.cursor = page.nextCursor ?? ''
    } catch (error) {
      // The state belongs to the new list by now, and startOver has already reset it.
      if (signal.aborted) return
      state.loadError = describeError(error, '加载失败，请重试')?.message ?? ''
    }
    state.loading = false
  }

  function go(to: Partial<Place>) {
    place.value = { ...place.value, ...to }
    search.value = ''
  }

  function back() {
    const { node, canvas, trail } = place.value
    // One step out: from the outputs to the nodes, from a canvas to the canvases, or else out of
    // the innermost folder.
    go(node ? { node: undefined } : canvas ? { canvas: undefined } : { trail: trail.slice(0, -1) })
  }

  // Rows that open and outputs that are ticked cause no request for a mention; a file, or a node
  // that doesn't open, is mentioned at once. Nothing can be chosen while a mention is being
  // fetched.
  function choose(row: MentionRow) {
    const { kind, id } = row
    if (state.selecting || !row.available) return
    if (kind === 'canvas') go({ canvas: row })
    else if (kind === 'directory') go({ trail: [...place.value.trail, row] })
    else if (kind === 'output')
      ticked.value = ticked.value.includes(id)
        ? ticked.value.filter(each => each !== id)
        : [...ticked.value, id]
    else if (kind === 'file') void mention(signal => [picker.selectAsset({ path: id, signal })])
    else if (row.opens) go({ node: row })
    else void mention(signal => [onlyOutput(id, signal)])
  }

  async function onlyOutput(nodeId: string, signal: AbortSignal) {
    const asked = { canvasId: canvasId.value, nodeId, signal }
    // The node's row doesn't say which output it has, so the outputs are asked for and the first
    // available one is taken.
    const output = (await picker.outputs(asked)).find(({ available }) => available)
    if (!output) throw failure('该节点输出已不可用，请重新选择')
    return picker.selectCanvas({ ...asked, outputId: output.id })
  }

  // The mentions come in the order of ticking, which Promise.all keeps.
  const insertTicked = () =>
    mention(signal =>
      ticked.value.map(outputId =>
        picker.selectCanvas({ canvasId: canvasId.value, nodeId: place.value.node!.id, outputId, signal }),
      ),
    )

  // All or nothing: if one of several requests fails, select isn't called and the error is shown.
  // If the list has changed meanwhile, the result is dropped without a word.
  async function mention(ask: (signal: AbortSignal) => Promise<AgentMention>[]) {
    const { signal } = work
    Object.assign(state, { selecting: true, selectError: '' })
    try {
      const chosen = await Promise.all(ask(signal))
      signal.throwIfAborted()
      select(chosen)
    } catch (error) {
      if (signal.aborted) return
      state.selectError = describeError(error, '引用失败，请重试')?.message ?? ''
    }
    state.selecting = false
  }

  const chooseScope = (scope: MentionScope) => go({ scope, canvas: undefined, node: undefined, trail: [] })
  return {
    place,
    view,
    rules,
    canvasId,
    search,
    rows,
    ticked,
    state,
    chooseScope,
    back,
    choose,
    insertTicked,
    loadMore,
    startOver,
  }
}
