import { customerModelName } from '#contracts/models/model-display'
import { historyPrompt } from '#contracts/generation/reference-history'
import { translateUi, userErrorText } from '#renderer/i18n'
import { trashName } from '#renderer/local-files'
import { useFormats } from '#renderer/studio/page/formats'
import { currentStatus, deliveryNote, type Generation } from './generation.ts'

/** A generation's facts in words. */
export function useGenerationTexts() {
  const { date } = useFormats()
  return {
    time: ({ created_at }: Generation) =>
      date(created_at, {
        month: 'short',
        day: 'numeric',
        hour: '2-digit',
        minute: '2-digit',
        hourCycle: 'h23',
      }),
    prompt: ({ prompt = '', referenceHistory, parameters }: Generation) =>
      historyPrompt(
        prompt,
        referenceHistory ?? parameters?.referenceHistory,
        index => `${translateUi('参考素材')} ${index}`,
      ),
    // it tells why the order waits, which nobody has to know any more
    error: (job: Generation) =>
      job.error && currentStatus(job) !== 'cancelling' ? taskErrorText(job.error) : '',
    delivery: (job: Generation, gone: boolean) =>
      translateUi(deliveryNote(job, gone), { trash: translateUi(trashName()) }),
  }
}

/** Words for those who work on the service say nothing to its users. */
function taskErrorText(error: string) {
  const text = userErrorText(error)
  const internal = /豆包|本机|路由|比例控件|页面尚未|连通性|doubao|localhost|127\.0\.0\.1/i
  return internal.test(text) || internal.test(error) ? translateUi('此设备上的任务没有发出，请重试') : text
}

const kinds = { image: '图片', video: '视频', text: '文本' }

/** Accounts may have models of their own, named after what they make. */
export function modelText(model = '') {
  const name = customerModelName(model)
  const own = /^[a-z\d]+-local-(image|video|text)(?:-(.+))?$/i.exec(name)
  return own ? own[2] || translateUi(kinds[own[1]!.toLowerCase() as keyof typeof kinds]) : name
}

export function waitedText(seconds: number) {
  if (!(seconds >= 60)) return translateUi('已等待 {n} 秒', { n: Math.max(0, Math.round(seconds) || 0) })
  if (seconds < 3600) return translateUi('已等待 {n} 分钟', { n: Math.floor(seconds / 60) })
  return translateUi('已等待 {n} 小时', { n: Math.floor(seconds / 3600) })
}
