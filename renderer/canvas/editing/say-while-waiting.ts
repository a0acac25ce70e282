import { ElMessage } from 'element-plus'
import { translateUi } from '#renderer/i18n'

/** A shorter wait needs no words. */
const UNNOTICED_MS = 500

/** Tells the user, who is about to leave, what keeps them: a text for `translateUi`. */
export async function sayWhileWaiting(what: string, waiting: () => Promise<unknown>) {
  let notice: ReturnType<typeof ElMessage.info> | undefined
  const say = () => (notice = ElMessage.info({ message: translateUi(what), duration: 0 }))
  const timer = setTimeout(say, UNNOTICED_MS)
  try {
    await waiting()
  } finally {
    clearTimeout(timer)
    notice?.close()
  }
}
