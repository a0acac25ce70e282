import { ElMessage } from 'element-plus'
import { translateUi } from '#renderer/i18n'
import { copyText } from '#renderer/kit'

/** Gives whether the text is on the clipboard; the user hears of it where it isn't. */
export const copyOrTell = (text: string) =>
  copyText(text).then(
    () => true,
    () => void ElMessage.error(translateUi('复制失败，请重试')),
  )
