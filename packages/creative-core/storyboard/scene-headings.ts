// i18n-ignore-file: these are words that files have

const NUMBER = '(?:\\d{1,3}[a-z]?|[一二三四五六七八九十]{1,3}|[ivx]{1,4}|one|two|three|four|five)'
/** "Scene 1: A fox" may be a shot as well, whose scene that is. "Scene 12 burns" is none. */
export const SCENE_NAME = new RegExp(
  `^\\s*((?:(?:scene|sc\\.|act|part|sequence|场景)\\s*${NUMBER}(?=\\s*(?:[:：,，.([（【–—-]|$)|\\s+\\p{sc=Han})|第\\s*${NUMBER}\\s*幕(?=[\\s\\p{P}]|$)))\\s*`,
  'iu',
)
/** A scene's heading in a screenplay, also with its number before it, and as "客厅 日 内" or "3-1 日 内 客厅". */
export const SCREENPLAY_SCENE =
  /^[\s#*_]*((\d+[a-z]?|\d+-\d+)[.\s]+)?((INT|EXT|INT\/EXT|I\/E)[. ]|(INTERIOR|EXTERIOR)\.|内景|外景|第\s*[\d一二三四五六七八九十百]{1,5}\s*[集场])|^.{0,30}(^|\s)([日夜晨昏]|黄昏|清晨|傍晚)[\s/]*[内外](\s|$)/i

export const isSceneHeading = (text: string) => SCENE_NAME.test(text) || SCREENPLAY_SCENE.test(text)
