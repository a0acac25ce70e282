import { saysNothing } from '#creative-core/storyboard/column-headings'
import type { OwnColumns, ShotRow } from '#creative-core/storyboard/shot-rows'
import { areTimes, isShotTime, saysMoreThanTime } from '#creative-core/storyboard/shot-times'
import { storyboardTextFields } from '#creative-core/storyboard/storyboard-document'
import type { Label } from './line-labels.ts'
import type { TextLine } from './text-lines.ts'

type Told = [place: string, text: string]

/** Reads the lines of one shot, behind what is said around it. */
export function readShot(lines: readonly TextLine[], around: ShotRow['texts'], columns: OwnColumns): ShotRow {
  const texts = [...around]
  let time = ''
  let description: Told | undefined
  /** What the lines below belong to. */
  let present: Told | undefined
  /** Behind a label that stands alone, so do paragraphs and items. */
  let isOpen = false

  function describe(words: string) {
    if (!words) return
    if (description) description[1] += ` ${words}`
    else texts.push((description = ['description', words]))
    present = description
  }

  function tell({ heading, name, words }: Label, text: string) {
    if (words && saysNothing(words)) return
    const mayBeTime = /^(durationSeconds|time|start|end)$/.test(heading)
    const isTime = mayBeTime && (isShotTime(words) || areTimes([words], true))
    if (isTime) time = heading === 'end' && time ? `${time} - ${words}` : time || words
    isOpen = !words

    const isField = storyboardTextFields.some(field => field === heading)
    if (isTime && !saysMoreThanTime(words)) present = undefined
    else if (isTime || heading === 'notes' || heading === 'sum')
      texts.push((present = [columns.placeOf(name), words]))
    else if (isField) texts.push((present = [heading, words]))
    else describe(text)
  }

  if (lines[0]!.scene) texts.push(['scene', lines[0]!.scene])
  for (const [at, line] of lines.entries()) {
    // a second time belongs to the story
    const tellsTime = line.time !== '' && !time
    if (tellsTime) time = line.time
    const words = tellsTime || !at ? (line.name + line.words).trim() : line.text
    const goesOn = isOpen || (!line.isFirst && !/^[^:：]{1,30}[:：]/.test(words)) // "Mood: sad" doesn't
    if (line.label) tell(line.label, words)
    else if (words && present && present !== description && goesOn) present[1] += (present[1] && '\n') + words
    else describe(words)
  }
  return { texts, time }
}
