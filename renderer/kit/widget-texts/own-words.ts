import type { Language } from 'element-plus/es/locale'
import { translateUi } from '#renderer/i18n'

/**
 * The words of the widgets that we use, as the rest of the app says them. The kit lacks some languages, and what its
 * widgets say to screen readers in most. Figures speak for themselves.
 */
export function withOwnWords({ name, el }: Language): Language {
  return {
    name,
    el: {
      ...el,
      colorpicker: {
        ...(el.colorpicker as object),
        confirm: translateUi('确定'),
        clear: translateUi('清除'),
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
      select: {
        loading: translateUi('加载中'),
        noMatch: translateUi('无匹配'),
        noData: translateUi('暂无内容'),
        placeholder: translateUi('请选择'),
      },
      slider: { defaultLabel: '{min}–{max}', defaultRangeStartLabel: '{min}', defaultRangeEndLabel: '{max}' },
      tour: { ...(el.tour as object), close: translateUi('关闭') },
    },
  }
}
