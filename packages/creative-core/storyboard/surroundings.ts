// i18n-ignore-file: these are words that files have
import { isSceneHeading } from './scene-headings.ts'
import type { OwnColumns, ShotRow } from './shot-rows.ts'

const SEGMENT = /^\s*(片段|segment)\s*\d/i
/** What says no more than that these are shots. */
const NAME_OF_ALL = /^(shot ?list|storyboard|分镜(头)?(脚本|表)?|镜头(脚本|列表))\s*[:：]?$/i

/** What stands outside of shots: headings say where those below them lie, and other lines are notes. */
export function readSurroundings(columns: OwnColumns) {
  let [scene, segment, isUsed] = ['', '', false]
  let notes: string[] = []
  const noted = (text: string): ShotRow['texts'] => (text ? [[columns.placeOfNote(text), text]] : [])
  return {
    read(text: string, isHeading: boolean) {
      if (!text || NAME_OF_ALL.test(text)) return
      if (!isHeading) notes.push(text)
      else if (SEGMENT.test(text)) segment = text
      else if (!isUsed && isSceneHeading(text) && !isSceneHeading(scene)) {
        if (scene) notes.unshift(scene) // the film's title
        ;[scene, segment] = [text, '']
      } else [scene, segment, isUsed] = [isUsed || !scene ? text : `${scene} · ${text}`, '', false]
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
