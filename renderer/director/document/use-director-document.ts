/*
 * Holds one stage's document in memory, together with its undo history, and keeps it in step with
 * its file and the node's data. A change goes through one queue: the mutated copy is settled and
 * validated, written to the file, and only then remembered, shown and logged. A load has to
 * succeed first, since commits and flushes are refused while loading or while an error stands.
 * Anchors and stage fields live partly in the node's data, and overlays on top of them show values
 * whose save is still under way.
 */
import { ElMessage } from 'element-plus'
import { computed, ref, shallowRef } from 'vue'
import { failure, statusOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { createQueue } from '#contracts/in-turn'
import { sameJson } from '#contracts/json'
import { settleDocument } from '#director-document/camera/document-views'
import { newDirectorCommand } from '#director-document/contract/commands'
import { NEW_REVISION } from '#director-document/contract/fields'
import { directorModelPath } from '#director-document/contract/paths'
import { copyJson } from '#director-document/records'
import { cameraAnchorListSchema, type CameraAnchor } from '#director-document/schema/camera'
import {
  DirectorDocumentError,
  directorDocumentSchema,
  emptyDirectorDocument,
  parseDirectorDocument,
  parseDirectorDocumentText,
  type DirectorDocument,
} from '#director-document/schema/document'
import { stageFields, type StageRecord } from '#director-document/schema/stage'
import { showDirectorError } from '#renderer/director/errors'
import { translateUi } from '#renderer/i18n'
import { logCommand, replayPendingDirectorCommands } from './command-log.ts'
import { directorProjectId } from './director-client.ts'
import type { CommitOptions, DirectorDocumentOptions, DirectorSnapshot, Mutator } from './document-types.ts'
import { createModelFile } from './model-file.ts'
import { stableJson } from './stable-json.ts'

const HISTORY_STEPS = 30
const UNREADABLE = '导演台文件读取失败，请重新打开；如仍失败，请从备份恢复，原文件已保留'
const NO_ANCHORS: CameraAnchor[] = []

/** One stage's document, with its history. Its records are replaced, never changed, and stay out of deep reactivity. */
export function useDirectorDocument({
  nodeId,
  data,
  files,
  isDisposed,
  resolveViews,
  adoptCopy,
}: DirectorDocumentOptions) {
  const sessionId = crypto.randomUUID()
  const modelDocument = shallowRef(emptyDirectorDocument())
  const modelLoading = ref(true)
  /** A key. While there is one, nothing is written. */
  const modelError = ref('')
  const undoStack = shallowRef<DirectorSnapshot[]>([])
  const redoStack = shallowRef<DirectorSnapshot[]>([])
  // A reason reported by the file lands in `modelError` and so blocks further writes until the
  // next load clears it.
  const file = createModelFile(files, nodeId, reason => (modelError.value = reason))
  const revision = () => file.revision() ?? NEW_REVISION

  // early documents left their anchors to the node
  const storedAnchors = computed(
    () => modelDocument.value.anchors ?? cameraAnchorListSchema.safeParse(data.anchors).data ?? NO_ANCHORS,
  )
  // This is a copy of the node's fields, so a snapshot that keeps it in the history doesn't move
  // along with later edits.
  const storedStage = stableJson(
    () => Object.fromEntries(stageFields.map(field => [field, data[field]])) as StageRecord,
  )
  // what is being saved shows at once
  const pendingAnchors = shallowRef<CameraAnchor[]>()
  const pendingStage = shallowRef<StageRecord>()

  const inTurn = createQueue()

  // Called at the start of each queued task rather than when it is queued, because an earlier task
  // may have raised an error or the node may have been disposed of by then.
  function assertReady() {
    if (isDisposed() || modelLoading.value || modelError.value)
      throw failure(modelError.value || '导演台尚未就绪', 409)
  }

  async function settle(changed: DirectorDocument, anchors: CameraAnchor[], signal?: AbortSignal) {
    const previous = modelDocument.value
    const settled = await settleDocument(directorDocumentSchema.parse(changed), {
      previous,
      selectedPlanId: data.selectedPlanId,
      anchors: cameraAnchorListSchema.parse(anchors),
      // Views are resolved in the scene as it was before the change, where objects that the change
      // deletes can still be found.
      resolve: requests => resolveViews(previous.scene, requests, signal),
    })
    // Resolving views takes time, so cancellation and disposal are checked again before the result
    // is used.
    signal?.throwIfAborted()
    if (isDisposed()) throw failure('导演台已关闭', 409)
    return settled
  }

  // After disposal the document is still updated, but the node's data is no longer touched.
  function show(document: DirectorDocument) {
    modelDocument.value = keepUnchanged(document, modelDocument.value)
    if (isDisposed()) return
    if (document.anchors && !sameJson(data.anchors, document.anchors))
      data.anchors = copyJson(document.anchors)
    data.modelPath = directorModelPath(nodeId)
  }

  // Expects the whole stage: a field missing from it is deleted from the node, so a partial edit
  // has to be merged with the current stage first.
  function showInNode(stage: StageRecord, selectedPlanId?: string) {
    if (isDisposed()) return
    for (const field of stageFields) {
      if (stage[field] === undefined) delete data[field]
      else if (!sameJson(data[field], stage[field])) Object.assign(data, { [field]: stage[field] })
    }
    if (selectedPlanId !== undefined) data.selectedPlanId = selectedPlanId
  }

  // Undo moves the present state to the redo stack and drops the last undo step; redo does the
  // reverse. With undo steps [a, b] and the present c, an undo leaves [a] and adds c to redo. An
  // ordinary edit adds to undo and empties redo. The oldest steps beyond the limit fall off.
  function remember(snapshot: DirectorSnapshot, history: CommitOptions['history']) {
    const [gains, other] = history === 'undo' ? [redoStack, undoStack] : [undoStack, redoStack]
    gains.value = [...gains.value, snapshot].slice(-HISTORY_STEPS)
    other.value = history ? other.value.slice(0, -1) : []
  }

  // Everything that can refuse the change comes before the write; memory, node data and history
  // follow it, so a failed write leaves all three as they were.
  async function runCommit(mutate: Mutator, options: CommitOptions) {
    const { signal, history, selectedPlanId } = options
    signal?.throwIfAborted()
    assertReady()
    const before: DirectorSnapshot = {
      document: modelDocument.value,
      selectedPlanId: data.selectedPlanId ?? '',
      anchors: storedAnchors.value,
      stage: storedStage.value,
    }
    // The mutator works on a copy, so it may change its argument without spoiling the snapshot in
    // `before`.
    const document = await settle(
      mutate(copyJson(before.document)),
      options.anchors ?? before.anchors,
      signal,
    )
    // Undo and redo put back a whole stage, while an edit is merged over the present one. With
    // `aspectRatio` at '1:1', an undo to {} removes the field, but an edit of {} keeps it.
    const stage = storable(history ? (options.stage ?? before.stage) : { ...before.stage, ...options.stage })
    const documentChanged = !sameJson(document, before.document)
    const stageChanged = stageFields.some(field => !sameJson(stage[field], before.stage[field]))
    // An undo or redo goes on even without a difference, so that the stacks still move.
    if (!documentChanged && !stageChanged && !history) {
      showInNode(stage, selectedPlanId)
      return { changed: false, document: before.document }
    }

    await options.validate?.(document, before.document)
    // This is the last point at which cancelling has an effect; from here on the commit runs to
    // its end.
    signal?.throwIfAborted()
    // Built before the write, so that an invalid command fails with the file intact and
    // `baseRevision` is the one the change started from. The log entry reads the revision again
    // afterwards.
    const command = newDirectorCommand({
      ...{ sessionId, nodeId, projectId: directorProjectId(), baseRevision: revision() },
      actor: options.command?.actor ?? 'user',
      kind:
        options.command?.kind ??
        (history ? `history.${history}` : documentChanged ? 'scene.commit' : 'stage.commit'),
      payload: {
        documentChanged,
        stageChanged,
        selectedPlanId: selectedPlanId ?? null,
        ...options.command?.payload,
      },
    })
    options.beforeWrite?.()
    const client = files()
    if (documentChanged) await file.write(document)

    remember(before, history)
    if (documentChanged) show(document)
    showInNode(stage, selectedPlanId)
    await Promise.all([
      documentChanged && file.writeIndex(document),
      logCommand(client, { command, resultRevision: revision() }, document),
    ])
    // Returns the shown document rather than the settled one, because it reuses the records that
    // didn't change.
    return { changed: true, document: modelDocument.value }
  }

  /** The one way to change document, anchors or stage. Commits run one after another. */
  const commit = (mutate: Mutator, options: CommitOptions = {}) => inTurn(() => runCommit(mutate, options))

  async function writeUnlessStored(document: DirectorDocument) {
    if (file.holds(document)) return
    await file.write(document)
    await file.writeIndex(document)
  }

  /** A node that was copied while it wasn't drawn carries no snapshot, and still names its source's file. */
  async function copiedDocument() {
    const { modelPath, modelSnapshot } = data
    if (!modelPath || modelPath === directorModelPath(nodeId))
      return modelSnapshot ? parseDirectorDocument(copyJson(modelSnapshot)) : undefined
    // Only a model file directly inside one folder of `assets` may be read as a source:
    // 'assets/source/model.json' passes, 'notes.json' doesn't.
    if (!/^assets\/[\w-]+\/model\.json$/.test(modelPath))
      throw new DirectorDocumentError('导演台模型文件路径无效')
    return parseDirectorDocumentText(await files().readText(modelPath))
  }

  async function readModel() {
    const copied = await copiedDocument()
    // A 404 means a new stage only if the node names no file. If it names one, the file ought to
    // exist, and the load fails instead of showing an empty stage.
    if (!copied)
      return file
        .read()
        .catch((error: unknown) =>
          statusOf(error) === 404 && !data.modelPath ? file.forget() : Promise.reject(error),
        )

    // A copy is settled like an edit and then written to this node's own file; its source is only
    // read.
    const document = await settle(
      (await adoptCopy?.(copied)) ?? copied,
      copied.anchors ?? storedAnchors.value,
    )
    file.forget()
    await writeUnlessStored(document)
    return document
  }

  // Failures end up in `modelError` and a toast, not in a rejection, so callers have to look at
  // `modelError`.
  async function loadModel() {
    modelLoading.value = true
    modelError.value = ''
    const known = file.revision()
    try {
      const document = await readModel()
      if (!document || isDisposed()) return
      // History from before a foreign write would bring back records that the other writer has
      // replaced. On a first load there is no known revision and nothing to drop.
      if (known && known !== file.revision()) undoStack.value = redoStack.value = []
      show(document)
      // The snapshot may go only now, when the copy made from it is in the file.
      delete data.modelSnapshot
      // A selection whose plan is gone falls to the first plan, or to none if there are no plans.
      if (data.selectedPlanId && !document.plans.some(({ id }) => id === data.selectedPlanId))
        data.selectedPlanId = document.plans[0]?.id ?? ''
      void replayPendingDirectorCommands(files(), nodeId)
    } catch (error) {
      // A document error words itself; otherwise a reason that the file has already set wins over
      // the general text.
      modelError.value =
        error instanceof DirectorDocumentError ? error.message : modelError.value || UNREADABLE
      if (!isDisposed()) ElMessage.error(translateUi(msg`导演台加载失败：${translateUi(modelError.value)}`))
    } finally {
      modelLoading.value = false
    }
  }

  async function saveAnchors(list: CameraAnchor[]) {
    const next = cameraAnchorListSchema.parse(list)
    if (sameJson(next, anchors.value)) return
    pendingAnchors.value = next
    await commit(document => document, { anchors: next }).catch(
      error => isDisposed() || showDirectorError(error, '机位保存失败'),
    )
    // A newer list may have been set during the save. Only the latest one clears the overlay, or
    // the view would jump back for a moment.
    if (pendingAnchors.value === next) pendingAnchors.value = undefined
  }

  const shownAnchors = stableJson(() => pendingAnchors.value ?? storedAnchors.value)
  const anchors = computed({ get: () => shownAnchors.value, set: list => void saveAnchors(list) })
  const plans = computed(() => modelDocument.value.plans)

  return {
    ...{
      sessionId,
      modelDocument,
      modelLoading,
      modelError,
      undoStack,
      redoStack,
      anchors,
      plans,
      commit,
      loadModel,
    },
    scene: computed(() => modelDocument.value.scene),
    selectedPlan: computed(() => plans.value.find(({ id }) => id === data.selectedPlanId)),
    stage: stableJson((): StageRecord => ({ ...storedStage.value, ...pendingStage.value })),

    // Unlike saving anchors, this passes a failure on to the caller.
    async updateStage(stage: StageRecord, signal?: AbortSignal) {
      // Overlays add up. If {a} and then {b} are under way, {a, b} is shown until the second one
      // ends, as the first finds another object in place and leaves it.
      const overlay = (pendingStage.value = { ...pendingStage.value, ...stage })
      try {
        await commit(document => document, { stage, signal })
      } finally {
        if (pendingStage.value === overlay) pendingStage.value = undefined
      }
    },

    /** Makes sure that the file holds the document. A write would end all links, so one that does is left alone. */
    flushModel: () =>
      inTurn(async () => {
        assertReady()
        const document = await settle(modelDocument.value, storedAnchors.value)
        await writeUnlessStored(document)
        show(document)
      }),

    // A getter, so that each read gives the present revision; destructuring the store would keep
    // an old one.
    get revision() {
      return revision()
    },
    /** Settles once no commit is under way. It never fails. */
    saved: inTurn.idle,
  }
}

/**
 * Works on a copy, because the stage passed in still belongs to the caller.
 */
function storable(stage: StageRecord) {
  const copy = copyJson(stage)
  delete copy.sceneSettings?.panoramaUrl
  return copy
}

/** A scene or plan that reads as before stays the same record, so that nothing is built again for it. */
function keepUnchanged(next: DirectorDocument, current: DirectorDocument): DirectorDocument {
  // Compares by content and hands back the old object if equal. Plans are matched by id, so one
  // that only moved in the list keeps its identity.
  const kept = <Value>(value: Value, old?: Value) => (sameJson(value, old) ? old! : value)
  return {
    ...next,
    scene: kept(next.scene, current.scene),
    plans: next.plans.map(plan =>
      kept(
        plan,
        current.plans.find(({ id }) => id === plan.id),
      ),
    ),
  }
}
