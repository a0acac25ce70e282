/*
 * Returns a copy of a widget-kit locale with its screen-reader labels, and a few visible words
 * such as the image error, taken from the app's own translations. The locale passed in isn't
 * changed, and its select or dialog texts come through as they were.
 */
import type { Language } from 'element-plus/es/locale'
import { translateUi } from '#renderer/shell'

/** What widgets only say to screen readers the kit has in few languages: here in ours. Figures speak for themselves. */
export function withSpokenWords({ name, el }: Language): Language {
  // Strings are looked up during the call, so a result keeps its words after a language change
  // until the function is called again.
  return {
    name,
    el: {
      ...el,
      colorpicker: {
        ...(el.colorpicker as object),
        defaultLabel: translateUi('颜色'),
        description: '{color}',
        hueLabel: translateUi('色相'),
        hueDescription: '{hue}',
        svLabel: translateUi('饱和度与亮度'),
        svDescription: '{color}',
        alphaLabel: translateUi('透明度'),
        alphaDescription: '{alpha}',
        predefineDescription: '{value}',
      },
      image: { error: translateUi('图片读取失败') },
      inputNumber: { decrease: translateUi('减少'), increase: translateUi('增加') },
      pagination: {
        ...(el.pagination as object),
        prev: translateUi('上一页'),
        next: translateUi('下一页'),
        currentPage: '{pager}',
        prevPages: '−{pager}',
        nextPages: '+{pager}',
      },
      slider: { defaultLabel: '{min}–{max}', defaultRangeStartLabel: '{min}', defaultRangeEndLabel: '{max}' },
      tour: { ...(el.tour as object), close: translateUi('关闭') },
    },
  }
}
