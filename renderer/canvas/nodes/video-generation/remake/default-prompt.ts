// i18n-ignore-file: models read it

/** For a stretch of which the user has said nothing. */
export const UNCHANGED_PROMPT = '保留原片主体、动作、镜头和风格，重新生成这段视频。'
