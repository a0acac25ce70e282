import { ElMessage } from 'element-plus'
import { msg } from '#contracts/i18n/message'
import { translateUi } from '#renderer/i18n'
import { splitCredits } from '#renderer/kit'
import { totalPoints } from './held-quote.ts'

/** Nobody pays a price that hasn't shown yet: a press before that is answered with the price, and the next one orders. */
export async function answerWithPrice(price: Promise<{ points: number }>, times = 1) {
  const { value } = splitCredits(totalPoints((await price).points, times))
  ElMessage.info(translateUi(msg`预计 ${value} 积分，再按一次开始生成`))
}
