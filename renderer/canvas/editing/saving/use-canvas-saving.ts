import { nextTick, onScopeDispose, ref } from 'vue'
import { failure, messageOf, statusOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { createQueue } from '#contracts/in-turn'
import { recordOf } from '#contracts/json'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { haveOnlyResultsCome } from '#creative-core/canvas-media-delivery'
import { mergeCanvasState } from '#creative-core/canvas-merge'
import { formerNodes } from '#creative-core/former-nodes'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { CanvasLook, CanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { sameRecords, storedEdge, storedNode, toRecord } from '#renderer/canvas/core/graph/stored-records'
import { nodeEventsOf, type SaveReason } from '#renderer/canvas/core/node/node-events'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import { copyWholeCanvas } from '#renderer/canvas/editing/copying/copy-nodes'
import { createRevisionTracker, type CanvasSnapshot, type WorkspaceFileClient } from '#renderer/files'
import { userErrorText } from '#renderer/i18n'
import { LONGEST_UNSAVED_MS } from '#renderer/saving'
import { createConflictCopy, type ConflictCopy } from './conflict-copy.ts'

/** After the last change, so that typing doesn't save every letter. */
const SETTLE_MS = 500
/** After a failure of the server or the disk. */
const RETRY_MS = 3000
const LONGEST_CHECK_MS = 25_000
/** A node that changes its data at every save would keep a flush going for ever. */
export const MOST_PASSES = 20
const CHANGED_ELSEWHERE = '画布已在其他页面更新，请刷新页面后继续'

export type CanvasSavingOptions = {
  graph: CanvasGraph
  records: CanvasRecords
  /** The file of the open canvas; empty while there is none. */
  path: () => string
  files: () => WorkspaceFileClient
  /** Puts a canvas that others have changed on the screen. */
  show: (canvas: CanvasDocument) => Promise<void>
  /** Aborts when the canvas closes. */
  signal: () => AbortSignal
  /** A canvas with the user's edits is there. */
  copied: () => void
}

type Base = { document: CanvasDocument; records: CanvasLook; revision: string }

/** Tells the nodes that aren't asked for what they hold: it comes with a later save. */
type MayWait = (node: GraphNode) => boolean

export type CanvasSaving = ReturnType<typeof useCanvasSaving>

/**
 * Writes the canvas back to its file by itself. What others have stored meanwhile is joined in, here or at the
 * server; where both changed the same thing, the user's edits stay on the screen and in a canvas of their own, and
 * `notice` tells of it.
 */
export function useCanvasSaving({ graph, records, path, files, show, signal, copied }: CanvasSavingOptions) {
  /** The canvas as it last was on disk. */
  let base: Base | undefined
  /** What was sent last, as long as there is no answer: the file may hold it. */
  let unanswered: Pick<Base, 'document' | 'records'> | undefined
  /** Has the user's edits while they can't be saved here. */
  let ownCopy: ConflictCopy | undefined
  let error: unknown
  let timer: ReturnType<typeof setTimeout> | undefined
  /** When the first change was made that no save has taken along. */
  let changedAt: number | undefined
  let cancelled = false
  let adopting = false
  const paused = ref(false)
  const refreshing = ref(false)
  const notice = ref('')
  /** Others have changed the same thing: only a decision of the user's helps. All else is tried again. */
  const conflict = ref(false)
  const revisions = createRevisionTracker()
  const inTurn = createQueue()
  const flushInTurn = createQueue()

  const isSaved = () => base !== undefined && sameLook(records.read(), base.records)
  /** False as soon as the answer to a request belongs to a canvas that isn't open any more. */
  const sameCanvas = (asked: string, from: Base) => !cancelled && path() === asked && base === from

  function currentDocument(from: Base): CanvasDocument {
    const look = records.read()
    const nodes = look.nodes.map(({ value }) => value)
    const { x, y, zoom } = graph.viewport.value
    return {
      ...from.document,
      ...formerNodes(nodes, from.document),
      nodes,
      edges: look.edges.map(({ value }) => value),
      viewport: { x, y, zoom },
    }
  }

  /** The canvas as it was read from the file. From here on, what differs from it is saved. */
  function take({ canvas, revision }: CanvasSnapshot) {
    base = { document: canvas, records: recordsOf(canvas), revision }
    unanswered = ownCopy = undefined
    settle()
    schedule()
  }

  function settle(failed?: unknown) {
    error = failed
    notice.value = failed === undefined ? '' : noticeFor(failed)
    conflict.value = statusOf(failed) === 409
  }

  /** The user has closed the notice. Nothing else leads out of a conflict, so the next edit brings it back. */
  function closeNotice() {
    if (conflict.value) notice.value = ''
  }

  function schedule(delay = SETTLE_MS, work: () => unknown = saveNow) {
    clearTimeout(timer)
    timer = undefined
    if (!cancelled && !adopting && !paused.value && base) timer = setTimeout(work, delay)
  }
  records.onChange(() => {
    changedAt ??= Date.now()
    const longest = changedAt + LONGEST_UNSAVED_MS - Date.now() // steady typing has no pause to wait for
    schedule(Math.max(0, Math.min(SETTLE_MS, longest)))
  })

  function saveNow() {
    clearTimeout(timer)
    timer = changedAt = undefined
    return inTurn(async () => {
      const asked = path()
      let from = base
      if (cancelled || !from || (isSaved() && error === undefined)) return
      try {
        from = await latestBase(asked, from)
        if (!sameCanvas(asked, from)) return
        const sent = { document: currentDocument(from), records: records.read() }
        unanswered = sent
        const answer = await files().saveCanvas(asked, sent.document, from.document, from.revision)
        if (!sameCanvas(asked, from)) return
        unanswered = undefined
        if (answer.merged) await adopt(answer, sent.document)
        else {
          revisions.written(from.revision, answer.revision)
          base = { ...sent, revision: answer.revision }
        }
        goOn()
      } catch (failed) {
        if (sameCanvas(asked, from)) await tellAndRetry(failed)
      }
    })
  }

  /** A save whose answer was lost may have arrived: then it is what both sides start from. */
  async function latestBase(asked: string, from: Base): Promise<Base> {
    if (!unanswered) return from
    const sent = unanswered
    const limit = AbortSignal.any([signal(), AbortSignal.timeout(LONGEST_CHECK_MS)])
    const found = await files().readSnapshot(asked, from.revision, limit)
    if (!sameCanvas(asked, from)) return from
    unanswered = undefined
    if (!found || !sameLook(recordsOf(found.canvas), sent.records)) return from
    revisions.written(from.revision, found.revision)
    return (base = { ...sent, revision: found.revision })
  }

  /**
   * What others have stored is joined in; what isn't stored yet comes next. The copy of a conflict that is over stays as it
   * is: it has what the user undid to end it, and redo may not bring that back.
   */
  function goOn() {
    settle()
    if (isSaved()) ownCopy = undefined
    else schedule()
  }

  async function tellAndRetry(failed: unknown) {
    settle(failed)
    if (!conflict.value) return schedule(RETRY_MS)
    unanswered = undefined
    await followEdits()
  }

  /**
   * Others' edits don't go away by themselves: until the user decides, the copy takes in what is changed here. Nodes that
   * keep files of their own don't tell of their changes, so it looks again and again.
   */
  async function followEdits() {
    if (!conflict.value || cancelled) return
    if (!isSaved()) await keepEdits(path(), base!).catch(() => {}) // the next turn tries again
    const later = () => {
      timer = undefined
      void inTurn(followEdits)
    }
    if (timer === undefined && !signal().aborted) schedule(LONGEST_UNSAVED_MS, later)
  }

  /** Gives the path of the copy. Before the canvas shows something else, it has to be whole, and there for sure. */
  async function keepEdits(asked: string, from: Base, isLast = false): Promise<string> {
    const copy = (ownCopy ??= createConflictCopy(files, asked))
    const isNew = !copy.isStored()
    const kept = records.read()
    const shown = await copyWholeCanvas(graph, signal(), { newId: copy.newId, isRescue: !isLast })
    if (!sameCanvas(asked, from)) throw failure('工作目录或画布已切换，请重新操作', 409)
    if (isLast && !sameLook(kept, records.read())) throw failure('画布已变化，请重新复制', 409)
    try {
      await copy.write({ ...from.document, ...shown }, isLast)
    } catch (error) {
      const isOthers = statusOf(error) === 409 // it was moved or removed, or somebody works on it
      if (isOthers) ownCopy = undefined
      if (isNew || !isOthers) throw error
      return keepEdits(asked, from, isLast)
    }
    if (isNew) copied()
    return copy.path
  }

  /** Joins what others stored with what was edited here since `known`, which both sides started from. */
  async function adopt({ canvas, revision }: CanvasSnapshot, known: CanvasDocument) {
    const { canvas: merged, conflicts } = mergeCanvasState(known, currentDocument(base!), canvas)
    if (conflicts.length) throw failure(CHANGED_ELSEWHERE, 409)
    const stored = recordsOf(canvas)
    if (isOnlyResults(recordsOf(known), stored)) revisions.written(base!.revision, revision)
    base = { document: canvas, records: stored, revision }
    if (!sameLook(recordsOf(merged), records.read())) await showStored(merged)
  }

  async function showStored(canvas: CanvasDocument) {
    adopting = true
    try {
      await show(canvas)
    } finally {
      adopting = false
    }
  }

  /** Takes over what others have stored, when the user comes back to this canvas. */
  const checkFile = () =>
    inTurn(async () => {
      const asked = path()
      let from = base
      if (cancelled || paused.value || !from) return
      try {
        from = await latestBase(asked, from)
        if (!sameCanvas(asked, from)) return
        const limit = AbortSignal.any([signal(), AbortSignal.timeout(LONGEST_CHECK_MS)])
        const found = await files().readSnapshot(asked, from.revision, limit)
        if (!sameCanvas(asked, from)) return
        if (found) await adopt(found, from.document)
        goOn()
      } catch (failed) {
        if (!signal().aborted && sameCanvas(asked, from)) await tellAndRetry(failed)
      }
    })

  /**
   * Keeps the edits that were made here in a canvas of their own, and shows what others have stored in this one. Where
   * that can't be read, work goes on in the user's own canvas, whose path is the answer.
   */
  async function keepEditsAndReload() {
    if (refreshing.value || cancelled || !base) return undefined
    refreshing.value = paused.value = true
    clearTimeout(timer)
    try {
      return await inTurn(async () => {
        const asked = path()
        const from = base!
        const kept = records.read()
        const own = await keepEdits(asked, from, true)
        const found = await files()
          .readSnapshot(asked, undefined, signal())
          .catch(() => undefined)
        if (!sameLook(kept, records.read()))
          throw failure('当前改动已保留，但又有新的编辑，请再次刷新画布', 409)
        if (!found) return own
        take(found)
        await showStored(found.canvas)
        return undefined
      })
    } finally {
      refreshing.value = false
      paused.value = cancelled
      schedule()
    }
  }

  /** The canvas as it is shown, under new ids, and the file that it is a copy of. */
  async function createCanvasCopy(own = signal()) {
    if (!base) throw failure('画布尚未保存，无法复制', 409)
    const { document, revision } = base
    return { path: path(), revision, canvas: { ...document, ...(await copyWholeCanvas(graph, own)) } }
  }

  /** Nodes put away what they hold; one that is busy refuses, and with it the save. */
  async function askNodes(mayWait: MayWait, reason?: SaveReason) {
    for (const node of [...graph.nodes.value]) {
      if (mayWait(node)) continue
      try {
        await nodeEventsOf(graph, node.id).emit('save', reason)
      } catch (cause) {
        const reason = userErrorText(cause)
        const { isUnfinished } = recordOf(cause)
        throw failure(msg`节点“${nodeDisplayLabel(node)}”还不能保存：${reason}`, 409, { cause, isUnfinished })
      }
    }
    await nextTick()
  }

  /** Brings the file up to date, then runs `whilePaused` before anything else is saved. */
  function flushSave(
    whilePaused?: () => unknown,
    mayWait: MayWait = () => false,
    reason?: SaveReason,
  ): Promise<void> {
    return flushInTurn(async () => {
      assertSaving()
      paused.value = whilePaused !== undefined
      try {
        await askNodes(mayWait, reason)
        for (let pass = 1; ; pass++) {
          assertSaving()
          await saveNow()
          if (error !== undefined) throw error
          await askNodes(mayWait)
          if (!base || isSaved()) break
          if (pass === MOST_PASSES) throw failure(restlessNode(graph, records.read(), base.records), 409)
        }
        assertSaving()
        await whilePaused?.()
      } finally {
        if (!cancelled) paused.value = false
        if (base && !isSaved()) schedule()
      }
    })
  }

  function assertSaving() {
    if (cancelled) throw failure('画布保存已取消', 409)
  }

  /** For good: the file is gone, or the user leaves without saving. */
  function cancelSave() {
    cancelled = true
    paused.value = true
    clearTimeout(timer)
  }

  onScopeDispose(() => {
    if (timer !== undefined) void saveNow()
  })

  return {
    take,
    notice,
    closeNotice,
    conflict,
    saveNow,
    saveBusy: paused,
    refreshing,
    checkFile,
    /** The same before a result is placed, which the file may have by now. It waits for whoever keeps the canvas still. */
    takeStored: () => flushInTurn(checkFile),
    keepEditsAndReload,
    flushSave,
    cancelSave,
    /**
     * Whoever has seen the file at a revision has no quarrel with what this view has saved since, nor with a picture that
     * comes while a canvas is named. What others have done ends the chain: nobody deletes what they never saw.
     */
    latestRevision: revisions.resolve,
    createCanvasCopy,
  }
}

const recordsOf = ({ nodes, edges }: CanvasDocument): CanvasLook => ({
  nodes: nodes.map(node => toRecord(storedNode(node))),
  edges: edges.map(edge => toRecord(storedEdge(edge))),
})

const isOnlyResults = (before: CanvasLook, now: CanvasLook) =>
  sameRecords(before.edges, now.edges) &&
  haveOnlyResultsCome(
    before.nodes.map(({ value }) => value),
    now.nodes.map(({ value }) => value),
  )

const sameLook = (one: CanvasLook, other: CanvasLook) =>
  sameRecords(one.nodes, other.nodes) && sameRecords(one.edges, other.edges)

function noticeFor(failed: unknown) {
  const status = statusOf(failed)
  if (status === 409) return CHANGED_ELSEWHERE
  if (status === 507) return messageOf(failed) // what is wrong with the disk
  return status === 401 ? '登录已失效，请重新登录后继续' : '画布暂时无法保存，本页改动已保留，正在自动重试'
}

function restlessNode(graph: CanvasGraph, now: CanvasLook, saved: CanvasLook) {
  const texts = new Set(saved.nodes.map(({ text }) => text))
  const node = graph.findNode(now.nodes.find(({ text }) => !texts.has(text))?.id)
  return msg`画布同步暂未完成，本页改动已保留：节点“${node ? nodeDisplayLabel(node) : ''}”仍在变化`
}
