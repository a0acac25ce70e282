// i18n-ignore-file: these are words that files have
import { headingOf } from './column-headings.ts'
import {
  storyboardColumnLimit,
  storyboardTextFields,
  type StoryboardColumn,
  type StoryboardShot,
} from './storyboard-document.ts'
import { storyboardError } from './storyboard-errors.ts'
import { normalizeStoryboardShot } from './storyboard-shots.ts'

/** What a text says of one shot. */
export type ShotRow = {
  /** Each with the field or the column that it belongs to, by its id. */
  texts: (readonly [place: string, text: string])[]
  /** How long it is, or when it begins and ends. */
  time: string
  /** Only exports have them. */
  references?: StoryboardShot['references']
}

export type OwnColumns = ReturnType<typeof openColumns>

/** The board's own columns, for what no field of a shot is for. */
export function openColumns() {
  const columns = new Map<string, StoryboardColumn>()
  return {
    all: () => [...columns.values()],
    /** Those of an export. The same one may stand in several tables. */
    add(exported: readonly StoryboardColumn[]) {
      for (const column of exported) columns.set(column.id, column)
      const ids = new Set(exported.map(({ id }) => id))
      if (columns.size > storyboardColumnLimit || ids.size < exported.length) throw storyboardError('import')
    },
    /** One name means one column, in each text that a board reads. Where there can be no more, it describes the shot. */
    placeOf(label: string) {
      const id = `column:${label}`
      if (!columns.has(id) && columns.size >= storyboardColumnLimit) return 'description'
      columns.set(id, { id, label, type: 'text', options: [] })
      return id
    },
    /** A note that has no name of its own stands with the others. */
    placeOfNote(text: string) {
      const notes = [...columns.values()].find(({ label }) => headingOf(label) === 'notes')
      return notes?.id ?? this.placeOf(/\p{Script=Han}/u.test(text) ? '备注' : 'Notes')
    },
  }
}

/** Where several texts have one place, they are joined. */
export function shotsOfRows(
  rows: readonly ShotRow[],
  columns: readonly StoryboardColumn[],
  lengths: readonly number[],
) {
  return rows.map(({ texts, references }, index) => {
    const at = (place: string) =>
      texts
        .flatMap(([other, text]) => (other === place ? text || [] : []))
        .join(place === 'dialogue' ? '\n' : ' · ')
    const custom = columns.flatMap(({ id, type }) =>
      at(id) ? [[id, type === 'number' ? Number(at(id)) : at(id)]] : [],
    )
    return normalizeStoryboardShot({
      ...Object.fromEntries(storyboardTextFields.map(field => [field, at(field)])),
      ...{ durationSeconds: lengths[index], references, custom: Object.fromEntries(custom) },
    })
  })
}
