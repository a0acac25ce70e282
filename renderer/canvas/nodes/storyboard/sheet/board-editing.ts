import { decodeText } from '#contracts/decode-text'
import { failure } from '#contracts/errors'
import { matchStoryboardAssets, type MediaIndex } from '#creative-core/storyboard/storyboard-assets'
import type {
  StoryboardDocument,
  StoryboardReference,
  StoryboardShot,
} from '#creative-core/storyboard/storyboard-document'
import { withImport, withKnownShots } from '#creative-core/storyboard/list-changes'
import {
  distinctReferences,
  withColumns,
  withSettings,
  withShotReferences,
  type ColumnLayout,
  type MergeMode,
  type SettingsChange,
} from '#creative-core/storyboard/storyboard-edits'
import { storyboardError } from '#creative-core/storyboard/storyboard-errors'
import { readStoryboardText, type ImportFormat } from '#creative-core/storyboard/storyboard-import'
import {
  applyStoryboardChanges,
  normalizeStoryboardShot,
  type StoryboardOperation,
} from '#creative-core/storyboard/storyboard-shots'
import type { StoryboardCommit } from './use-storyboard-commit.ts'

const LARGEST_FILE = 10 * 1024 * 1024
export const fileFormats = new Map<string, ImportFormat>([
  ['.md', 'auto'],
  ['.txt', 'auto'],
  ['.csv', 'csv'],
  ['.fountain', 'screenplay'],
])

/** What users and agents change in a board. Given the revision that was read, each refuses a board that has changed since. */
export function boardEditing(
  { commit }: StoryboardCommit,
  current: () => StoryboardDocument,
  media: () => MediaIndex,
) {
  const importText = (text: string, format: ImportFormat, mode: MergeMode, revision?: string) =>
    commit(
      board => withImport(board, readStoryboardText(text, board.settings.duration, format), mode, media()),
      revision,
    )

  /** Only those that are new are checked: one whose media is gone mustn't keep another from being removed. */
  function merged(
    present: readonly StoryboardReference[],
    given: readonly StoryboardReference[],
    mode: MergeMode,
  ) {
    const resolved = given.map(reference => {
      const handle = media().find(reference)?.handle
      if (handle) return { ...reference, handle }
      if (present.some(({ nodeId, handle }) => nodeId === reference.nodeId && handle === reference.handle))
        return { ...reference }
      throw failure('素材已变化，请重新选择', 409)
    })
    return distinctReferences(mode === 'append' ? [...present, ...resolved] : resolved)
  }

  return {
    setShots: (shots: readonly Partial<StoryboardShot>[], revision?: string) =>
      commit(board => {
        const whole = shots.map(shot => normalizeStoryboardShot(shot, board.settings.duration))
        const given = new Set(shots.map(({ id }) => id))
        const isNew = ({ id }: StoryboardShot) => !given.has(id)
        const untimed = whole.flatMap(({ id }, at) => (shots[at]!.durationSeconds === undefined ? id : []))
        const unsaid = { media: media(), untimed, columns: board.columns, isNew }
        return { shots: withKnownShots(board.shots, whole, unsaid) }
      }, revision),
    updateShots: (operations: readonly StoryboardOperation[], revision?: string) =>
      commit(board => ({ shots: applyStoryboardChanges(board, operations) }), revision),
    setSettings: (change: SettingsChange, revision?: string) =>
      commit(board => withSettings(board, change), revision),
    setColumns: (layout: ColumnLayout, revision?: string) =>
      commit(board => withColumns(board, layout), revision),
    importText,
    async importFile(file: File, mode: MergeMode) {
      const { revision } = current()
      if (file.size > LARGEST_FILE) throw failure('文本文件不能超过 10 MB')
      const format = fileFormats.get(file.name.slice(file.name.lastIndexOf('.')).toLowerCase())
      if (!format) throw storyboardError('import')
      return importText(decodeText(await file.bytes()), format, mode, revision)
    },
    /** Without shots, for all of them. */
    bindReferences: (
      references: readonly StoryboardReference[],
      shotIds?: readonly string[],
      mode: MergeMode = 'append',
      revision?: string,
    ) =>
      commit(
        board =>
          shotIds
            ? withShotReferences(board, shotIds, shot => merged(shot.references, references, mode))
            : { references: merged(board.references, references, mode) },
        revision,
      ),
    matchAssets: (shotIds?: readonly string[], revision?: string) =>
      commit(
        board =>
          withShotReferences(board, shotIds, shot => [
            ...shot.references,
            ...matchStoryboardAssets(shot.assets, media()).matches,
          ]),
        revision,
      ),
  }
}
