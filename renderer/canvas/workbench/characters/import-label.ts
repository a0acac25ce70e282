import { translateEither, translateUi } from '#renderer/i18n'

/** What makes a character of pictures that the project has already. */
export const importLabel = () =>
  translateEither(`${translateUi('导入')} · ${translateUi('素材库')}`, '从素材库选择')
