/*
 * Turns a chosen edit into the prompt and the stored data of a generating node.
 * `composeEditPrompt` frames the user's words, and `buildVideoEditNodeData` fills the gaps from
 * the source, checks the result and fails before any data is returned.
 */
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { VideoModel } from '#contracts/models/media-models'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import type { VideoIntent } from '#renderer/canvas/tools/video-intents'
import {
  editDefaults,
  editResolutions,
  NO_EDIT_FORMAT,
  type FilmFacts,
} from '#renderer/canvas/tools/video/rules/edit-material'
import { durationsForMode, storedMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { translateUi } from '#renderer/i18n'

/** What isn't chosen is as near to the source as the model comes. */
export type EditChoice = { model: VideoModel; duration?: number; resolution?: string }

export const TOO_LONG = '编辑描述超过当前模型的字符上限'

/**
 * The goal comes first, then the requirement, then the request to keep the rest, each on its own
 * line.
 */
export const composeEditPrompt = ({ label }: VideoIntent, requirement: string) =>
  [
    translateUi(msg`编辑目标：${translateUi(label)}`),
    requirement.trim(),
    translateUi('尽量保留未要求修改的内容，以及原视频的时长与画面比例。'),
  ].join('\n')

/**
 * Counts code points, so a simple emoji is one character and not two. A limit that is missing or 0
 * means no limit.
 */
export const isTooLong = ({ parameterRules: rules }: VideoModel, prompt: string) =>
  [...prompt].length > (rules?.maxPromptCharacters || Infinity)

/** The data of a generating node that edits a video. Fails where the model doesn't offer what was chosen. */
export function buildVideoEditNodeData(choice: EditChoice, source: FilmFacts, prompt: string) {
  const defaults = editDefaults(choice.model, source)
  const { model, duration = defaults.duration, resolution = defaults.resolution } = choice
  // Defaults are checked like choices, and a duration that is still undefined fails. The
  // resolutions depend on the duration.
  if (
    !durationsForMode(model, 'edit').includes(duration!) ||
    !editResolutions(model, duration).includes(resolution)
  )
    throw failure(NO_EDIT_FORMAT)
  if (isTooLong(model, prompt)) throw failure(TOO_LONG)
  return {
    ...defaults,
    duration,
    resolution,
    ratioOpen: true,
    model: storedModelKey(model),
    mode: storedMode('edit'),
    modeChosen: true,
    prompt,
  }
}
