// i18n-ignore-file: these are words that files have
import type { OwnColumns, ShotRow } from './shot-rows.ts'
import type { OutlineLine } from './shot-outline.ts'
import { isShotTime } from './shot-times.ts'
import { storyboardTextFields } from './storyboard-document.ts'

const SEGMENT = /^\s*(片段|segment)\s*\d/i
/** What says no more than that these are shots. */
const NAME_OF_ALL = /^(shot ?list|storyboard|分镜(头)?(脚本|表)?|镜头(脚本|列表))\s*[:：]?$/i
/** What chat models say before and after their answers. People in a film may be as polite, but not about shots. */
const GREETING =
  /^(sure|certainly|of course|absolutely|great|好的|当然|没问题)\s*[!,.！，。](\s*$|.*([:：]$|storyboard|shots?\b|script|分镜|脚本|镜头))|^here('s|’s| is| are)\b.*(:$|storyboard|shot list)|^(以下|下面)是.*[:：]$|如下[:：]$/i
const FAREWELL =
  /^(let me know|feel free to|would you like me to|do you want me to|want me to|(i )?hope (this|these) (help|work|give|storyboard|capture|meet)|i can also|if you(('d|’d| would) like| (want|need) (me|any|more|help|changes|to))|happy to|如果(你|您)?(需要|想要?|希望)(我|调整|修改|更|进一步|其他|了解)|如需|需要我|要不要我|希望(这|以上|对[你您]).*(帮助|满意|符合|喜欢)|请告诉我|请随时)/i

/** An answer without what isn't part of its film. */
export function withoutGreeting(lines: readonly OutlineLine[]) {
  const isGreeted = lines.length > 1 && [NAME_OF_ALL, GREETING].some(says => says.test(lines[0]!.text))
  return isGreeted ? withoutFarewell(lines.slice(1), () => false) : lines
}

/** A line that belongs to nobody's label, such as "Mood: sad". */
const SAYING = /^[^:：]{1,30}[:：]/

/** What stands outside of shots: headings say where those below them lie, and other lines are notes. */
export function readSurroundings(columns: OwnColumns) {
  let [scene, segment, isUsed] = ['', '', false]
  let notes: string[] = []
  const noted = (text: string): ShotRow['texts'] => (text ? [[columns.placeOfNote(text), text]] : [])
  return {
    read(text: string, isHeading: boolean) {
      if (NAME_OF_ALL.test(text) || GREETING.test(text) || FAREWELL.test(text)) return
      if (!isHeading) notes.push(text)
      else if (SEGMENT.test(text)) segment = text
      else [scene, segment, isUsed] = [isUsed || !scene ? text : `${scene} · ${text}`, '', false]
    },
    /** What a shot has of them. */
    take(): ShotRow['texts'] {
      const texts = noted(notes.join('\n'))
      notes = []
      isUsed = true
      return [['scene', scene], ['segment', segment], ...texts]
    },
    /** What no shot has had belongs to the last. */
    takeRest: () => noted([isUsed ? '' : scene, ...notes].filter(Boolean).join('\n')),
  }
}

/** The shots of a text without tables: each has all lines from its first one up to the next. */
export function shotsInLines(
  lines: readonly OutlineLine[],
  isBeginning: (line: OutlineLine) => boolean,
  columns: OwnColumns,
): ShotRow[] {
  const rows: ShotRow[] = []
  const around = readSurroundings(columns)
  let shot: ReturnType<typeof openShot> | undefined
  for (const line of withoutFarewell(lines, isBeginning)) {
    if (isBeginning(line)) {
      shot = openShot(line, around.take(), columns)
      rows.push(shot.row)
    } else if (line.isPlace) shot = undefined
    if (!shot) around.read(line.text, line.isPlace)
    else if (!isBeginning(line)) shot.add(line)
  }
  rows.at(-1)?.texts.push(...around.takeRest())
  return rows
}

function withoutFarewell(lines: readonly OutlineLine[], isBeginning: (line: OutlineLine) => boolean) {
  const end = lines.findLastIndex(
    line => isBeginning(line) || !line.isFirst || line.sign || line.label || !FAREWELL.test(line.text),
  )
  return lines.slice(0, end + 1)
}

function openShot(first: OutlineLine, texts: ShotRow['texts'], columns: OwnColumns) {
  const row: ShotRow = { texts, time: first.time }
  let described: ShotRow['texts'][number] | undefined
  /** What the lines below belong to. */
  let present: ShotRow['texts'][number] | undefined
  /** Behind a label that stands alone, so do paragraphs and items. */
  let isOpen = false

  function describe(words: string) {
    if (!words) return
    if (described) described[1] += ` ${words}`
    else texts.push((described = ['description', words]))
    present = described
  }
  function tell({ heading, name, words }: NonNullable<OutlineLine['label']>, text: string) {
    const isTime = heading === 'durationSeconds' || heading === 'other'
    if (isTime && isShotTime(words)) row.time ||= words
    else if (heading === 'notes') texts.push((present = [columns.placeOf(name), words]))
    else if (storyboardTextFields.some(field => field === heading)) texts.push((present = [heading, words]))
    else describe(text)
    isOpen = !words
  }
  function add(line: OutlineLine) {
    const isTold = line.time !== '' && !row.time
    if (isTold) row.time = line.time
    const words = isTold ? line.words : line.text
    if (line.label) tell(line.label, words)
    else if (words && present && present !== described && (isOpen || (!line.isFirst && !SAYING.test(words))))
      present[1] += (present[1] && '\n') + words
    else describe(words)
  }
  if (first.scene) texts.push(['scene', first.scene])
  add({ ...first, time: '', text: first.words })
  return { row, add }
}
