import { translateUi, userErrorText } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'

export const documentErrorText = (error: unknown) => userErrorText(error) || translateUi('文档操作失败')
export const showDocumentError = (error: unknown) => showErrorToast(error, '文档操作失败')
