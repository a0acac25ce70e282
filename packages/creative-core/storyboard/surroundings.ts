// i18n-ignore-file: these are words that files have
import type { DocumentBlock } from '#creative-core/markdown/document-blocks'
import { isSceneHeading } from './scene-headings.ts'
import type { OwnColumns, ShotRow } from './shot-rows.ts'
import { simplified } from './simplified.ts'

const GREETING =
  /^((sure|certainly|of course|absolutely|great|好的|当然(可以)?|没问题)\s*[!,.。]\s*)?(here('s|’s| is| are)|(以下|下面)(?=[是为]|.*:(\n|$))).*(:(?=\n|$)|storyboard.*|shot list.*|分镜.*)/i
const OFFER =
  /^(let me know if you|would you like me to|want me to|if you(.?d| would)? (like|want).* I can|(?=.*我(?!们))(如果|如需|需要|要不要)).*(changes|adjust|tweak|refine|revise|version|prompts?|storyboard|调整|修改|版本|提示词|分镜).*$/i

/** A chat model may speak of its answer in the first line and in the last paragraph. All else belongs to the film. */
export const withoutGreetings = (blocks: readonly DocumentBlock[]) =>
  blocks.flatMap((block, index) => {
    const text = simplified(block.text)
    if (index) return index === blocks.length - 1 && OFFER.test(text) ? [] : block
    return { ...block, text: block.text.slice(GREETING.exec(text)?.[0].length) }
  })

const SEGMENT = /^\s*(片段|segment)\s*\d/i
/** What says no more than that these are shots. */
export const isNameOfAll = (text: string) =>
  /^(shots|shot ?list|storyboard|分镜(头)?(脚本|表)?|镜头(脚本|列表))\s*:?$/i.test(simplified(text))

/** What stands outside of shots: headings say where those below them lie, and other lines are notes. */
export function readSurroundings(columns: OwnColumns) {
  let [scene, segment, isUsed] = ['', '', false]
  let notes: string[] = []
  const noted = (text: string): ShotRow['texts'] => (text ? [[columns.placeOfNote(text), text]] : [])
  return {
    read(text: string, isHeading: boolean) {
      if (!text || isNameOfAll(text)) return
      if (!isHeading) notes.push(text)
      else if (SEGMENT.test(simplified(text))) segment = text
      else {
        const isBelowTitle = !isUsed && scene !== '' && isSceneHeading(text) && !isSceneHeading(scene)
        if (isBelowTitle) notes.unshift(scene)
        scene = isUsed || !scene || isBelowTitle ? text : `${scene} · ${text}`
        ;[segment, isUsed] = ['', false]
      }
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
