import { PhBug, PhLightbulb, PhQuestion } from '@phosphor-icons/vue'
import type { FeedbackKind, SentPicture } from '#contracts/api/feedback'

/** `preview` is a data address. */
export type Screenshot = SentPicture & { preview: string }

export type FeedbackDraft = { kind: FeedbackKind; title: string; body: string; screenshots: Screenshot[] }

export const feedbackKinds = {
  bug: {
    label: '问题',
    hint: '在哪一步、怎么操作的、看到了什么，原本希望是什么样。有截图更快定位。',
    icon: PhBug,
  },
  feature: {
    label: '建议',
    hint: '想做什么、现在卡在哪里，最好举一个具体的使用场景。',
    icon: PhLightbulb,
  },
  question: {
    label: '咨询',
    hint: '想了解的功能、计费或账号问题，写清楚具体情况。',
    icon: PhQuestion,
  },
}

/** The service may know kinds that came later than this page. */
export const kindOf = (category: string) => feedbackKinds[category as FeedbackKind] ?? feedbackKinds.question
