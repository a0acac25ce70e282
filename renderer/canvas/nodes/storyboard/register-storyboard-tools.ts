import { wantedModel } from '#contracts/models/wanted-model'
import { shotsWithOldPrompts } from '#creative-core/storyboard/list-changes'
import { outputKinds } from '#creative-core/storyboard/storyboard-bindings'
import type { StoryboardDocument } from '#creative-core/storyboard/storyboard-document'
import { exportStoryboardTable } from '#creative-core/storyboard/storyboard-table'
import { copyData } from '#renderer/canvas/core/graph/stored-records'
import { registerAll } from '#renderer/canvas/node-kit/functions/register-all'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { useGenerationClient } from '#renderer/generation'
import { boardSnapshot, listBoards } from './sheet/board-rows.ts'
import type { StoryboardSheet } from './sheet/use-storyboard-sheet.ts'
import { oldPromptsInstruction, storyboardFunctions } from './storyboard-function-texts.ts'

/** Agents don't wait in line with the user: the revision that they present protects what was changed meanwhile. */
export function registerStoryboardTools({ id, nodeTools }: NodeContext, sheet: StoryboardSheet) {
  const { graph, board, media } = sheet
  const client = useGenerationClient()
  const snapshot = (of: StoryboardDocument) => copyData(boardSnapshot(graph, id, of, media.value))

  /** What was typed for the old words stays, and would be ordered in place of the new ones: the agent hears of it. */
  async function rewrite(change: () => Promise<StoryboardDocument>) {
    const before = board.value
    const after = snapshot(await change())
    const old = shotsWithOldPrompts(before, after).map(({ number }) => number)
    return { ...(old.length && { instruction: oldPromptsInstruction(old) }), ...after }
  }

  registerAll(nodeTools, storyboardFunctions, {
    getStoryboard: () => snapshot(board.value),
    listStoryboards: () => listBoards(graph),
    setShots: ({ shots, revision }) => rewrite(() => sheet.setShots(shots, revision)),
    updateShots: ({ operations, revision }) => rewrite(() => sheet.updateShots(operations, revision)),
    async updateStoryboardSettings({ settings, revision }, { signal }) {
      const named = { ...settings }
      for (const kind of outputKinds) {
        const modelId = settings[`${kind}Model`]
        if (!modelId) continue
        const models = (await client.getMediaModels(false, { stale: false })).filter(
          ({ type }) => type === kind,
        )
        signal.throwIfAborted()
        named[`${kind}Model`] = storedModelKey(wantedModel(models, { modelId }))
      }
      return (await sheet.setSettings(named, revision)).settings
    },
    async setStoryboardColumns({ revision, ...given }) {
      const { columns, fieldOrder, hiddenFields } = await sheet.setColumns(
        { fieldOrder: [], hiddenFields: [], ...given },
        revision,
      )
      return { columns, fieldOrder, hiddenFields }
    },
    bindStoryboardReferences: ({ references, shotIds, mode, revision }) =>
      sheet.bindReferences(references, shotIds, mode, revision).then(snapshot),
    matchStoryboardAssets: ({ shotIds, revision }) => sheet.matchAssets(shotIds, revision).then(snapshot),
    materializeShots: ({ kind, shotIds, overwrite, revision }) =>
      sheet.materialize(kind, shotIds, overwrite, revision),
    importStoryboard: ({ text, format, mode, revision }) =>
      rewrite(() => sheet.importText(text, format, mode, revision)),
    exportStoryboard: ({ format }) => ({ text: exportStoryboardTable(board.value, format) }),
    sendStoryboardToClipEdit: sheet.sendToClipEdit,
    copyStoryboardToNextEpisode: sheet.nextEpisode,
  })
}
