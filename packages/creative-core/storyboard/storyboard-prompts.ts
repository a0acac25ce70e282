// i18n-ignore-file: models read it
import type { OutputKind } from './storyboard-clips.ts'
import {
  storyboardAssetLabels,
  storyboardFields,
  type StoryboardAssetKind,
  type StoryboardField,
  type StoryboardSettings,
  type StoryboardShot,
} from './storyboard-document.ts'

/** `index` is its place among the node's inputs, from 1. */
export type PromptReference = { index: number; role: PromptRole; label: string }
type PromptRole = StoryboardAssetKind | 'first frame'

const CJK = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}]/gu

const chinese = {
  space: '',
  comma: '，',
  colon: '：',
  stop: '。',
  semicolon: '；',
  sound: '音效：',
  references: '参考：',
  speech: (speaker: string, line: string) => `${speaker ? `${speaker}说` : '台词'}：「${line}」`,
  role: (role: PromptRole) =>
    `（${{ ...storyboardAssetLabels, other: '参考', 'first frame': '首帧' }[role]}）`,
}
const english: typeof chinese = {
  space: ' ',
  comma: ', ',
  colon: ': ',
  stop: '.',
  semicolon: '; ',
  sound: 'Sound: ',
  references: 'References: ',
  speech: (speaker, line) => `${speaker ? `${speaker} says` : 'Dialogue'}: "${line}"`,
  role: role => ` (${role === 'other' ? 'reference' : role})`,
}
type Form = typeof chinese

/** The prompt for the picture of a shot or the video of a clip: a line for each shot that has something to show. */
export function buildStoryboardPrompt(
  shots: readonly StoryboardShot[],
  kind: OutputKind,
  settings: StoryboardSettings,
  references: readonly PromptReference[] = [],
) {
  const template = settings[`${kind}Template`].trim()
  const said = (shot: StoryboardShot) =>
    template ? fillStoryboardTemplate(template, shot) : usedTexts(shot, kind).join(' ')
  const form = shots.some(shot => said(shot).match(CJK)) ? chinese : english
  let end = 0
  const lines = shots.flatMap(shot => {
    const start = end
    end += shot.durationSeconds
    const line = (template ? said(shot) : shotLine(shot, kind, form)).trim()
    if (!line) return []
    return kind === 'video' ? `${formatPromptSeconds(start)}–${formatPromptSeconds(end)}s ${line}` : line
  })
  if (!lines.length || !references.length) return lines.join('\n')
  const named = references.map(({ index, label, role }) => `{{ref ${index}}} ${label}${form.role(role)}`)
  return `${lines.join('\n')}\n\n${form.references}${named.join(form.semicolon)}`
}

const mainText = (shot: StoryboardShot, kind: OutputKind) =>
  shot[`${kind}Prompt`].trim() || shot.description.trim()
const framingOf = ({ shotSize, camera, movement, lens }: StoryboardShot) =>
  [shotSize, camera, movement, lens].map(text => text.trim()).filter(Boolean)
const usedTexts = (shot: StoryboardShot, kind: OutputKind) => [
  mainText(shot, kind),
  ...framingOf(shot),
  ...(kind === 'video' ? [shot.speaker, shot.dialogue, shot.sound] : []),
]

function shotLine(shot: StoryboardShot, kind: OutputKind, form: Form) {
  const main = promptSentence(mainText(shot, kind), form)
  const sound = shot.sound.trim() && form.sound + promptSentence(shot.sound, form)
  const heard = kind === 'video' ? [storyboardDialogueLine(shot, form), sound].filter(Boolean) : []
  if (!main && !heard.length) return ''
  const framing = framingOf(shot).join(form.comma)
  return [(framing && framing + (main ? form.colon : form.stop)) + main, ...heard].join(form.space)
}

function storyboardDialogueLine({ dialogue, speaker }: StoryboardShot, form: Form) {
  const text = dialogue.replace(/\s*\n\s*/g, ' ').trim()
  if (!text) return ''
  const [named = '', name = speaker.trim()] =
    (!speaker.trim() && /^([^:：「」“”"。！？!?]{1,16})[:：]\s*/u.exec(text)) || []
  const line = text.slice(named.length).replace(/^[「“"]+|[」”"]+$/g, '')
  return form.speech(name.trim(), line.trim())
}

function promptSentence(text: string, form: Form) {
  const line = text.trim().replace(/\s*\n\s*/g, form.comma)
  return !line || /[。！？.!?…」”"]$/.test(line) ? line : line + form.stop
}

const fillStoryboardTemplate = (template: string, shot: StoryboardShot) =>
  template.replace(/\{(\w+)\}/g, (written, name: StoryboardField) =>
    storyboardFields.includes(name) ? String(shot[name]) : written,
  )

const formatPromptSeconds = (seconds: number) => String(Number(seconds.toFixed(6)))

/** How long it takes to say, in whole seconds: with pauses at its punctuation, and one to breathe. */
export function estimateSpeechSeconds(
  text: string,
  { charactersPerSecond, wordsPerSecond }: StoryboardSettings,
) {
  const characters = text.match(CJK)?.length ?? 0
  const words = text.replace(CJK, ' ').match(/[\p{L}\p{N}]+(?:['’]\p{L}+)*/gu)?.length ?? 0
  const pauses = text.match(/[，、。！？；,.!?;]/g)?.length ?? 0
  if (!characters && !words) return 0
  return Math.ceil(characters / charactersPerSecond + words / wordsPerSecond + pauses / 4 + 1)
}
