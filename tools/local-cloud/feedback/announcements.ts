// i18n-ignore-file
const texts = {
  zh: { title: '本地示例服务', body: '图片、视频和文字回答都由这台电脑生成，仅供试用。' },
  en: {
    title: 'Local sample service',
    body: 'Pictures, clips and answers are made on this computer, for trying out.',
  },
}

/** Says honestly where the results come from. */
export function announcements(language: string) {
  // A tag such as “zh-CN” or “zh-TW” gets the Chinese text; all other languages, and an empty tag
  // too, get the English.
  const { title, body } = language.startsWith('zh') ? texts.zh : texts.en
  return [{ id: 'local-cloud', version: 1, level: 'info', dismissible: true, title, body }]
}
