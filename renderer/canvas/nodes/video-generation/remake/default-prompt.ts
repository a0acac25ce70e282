import { chineseOrEnglish, forModels } from '#renderer/canvas/node-kit/chinese-or-english'

const UNCHANGED = forModels(
  '保留原片主体、动作、镜头和风格，重新生成这段视频。',
  'Keep the subject, action, camera and style of the original, and make this part of the video anew.',
)

/** For a stretch of which the user has said nothing. */
export const unchangedPrompt = () => chineseOrEnglish(UNCHANGED)

/** Whether they ask for the same, also if the app's language has changed in between. */
export const isSamePrompt = (one: string, other: string) =>
  one === other || (UNCHANGED.includes(one) && UNCHANGED.includes(other))
