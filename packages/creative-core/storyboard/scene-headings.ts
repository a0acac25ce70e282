// i18n-ignore-file: these are words that files have
import { simplified } from './simplified.ts'

const NUMBER = '(?:\\d{1,3}[a-z]?|[一二三四五六七八九十]{1,3}|[ivx]{1,4}|one|two|three|four|five)'
/** In the languages of the app. */
const WORDS =
  'scene|szene|escena|scène|cena|sc\\.|act|part|sequence|场景|シーン|씬|장면|сцена|cảnh|ฉาก|दृश्य|प्रसंग|adegan|eksena|দৃশ্য|سین|காட்சி|సన్నివేశం|ਦ੍ਰਿਸ਼|(?:ال)?مشهد|صحنه|sahne'
/** "Scene 1: A fox" may be a shot as well, whose scene that is. "Scene 12 burns" is none. */
export const SCENE_NAME = new RegExp(
  `^\\s*((?:(?:${WORDS})\\s*${NUMBER}(?=\\s*(?:[:,.([【–—-]|$)|\\s+\\p{sc=Han})|第\\s*${NUMBER}\\s*幕(?=[\\s\\p{P}]|$)))\\s*`,
  'iu',
)
/** A scene's heading in a screenplay, also with its number before it, and as "客厅 日 内" or "3-1 日 内 客厅". */
const SCREENPLAY_SCENE =
  /^[\s#*_]*((\d+[a-z]?|\d+-\d+)[.\s]+)?((INT|EXT|INT\/EXT|I\/E)[. ]|(INTERIOR|EXTERIOR)\.|内景|外景|第\s*[\d一二三四五六七八九十百]{1,5}\s*[集场])|^.{0,30}(^|\s)([日夜晨昏]|黄昏|清晨|傍晚)[\s/]*[内外](\s|$)/i

export const isScreenplayScene = (text: string) => SCREENPLAY_SCENE.test(simplified(text))
export const isSceneHeading = (text: string) => SCENE_NAME.test(simplified(text)) || isScreenplayScene(text)
