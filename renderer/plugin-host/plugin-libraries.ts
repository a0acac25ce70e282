import * as widgetKit from 'element-plus'
import widgetStyles from 'element-plus/theme-chalk/index.css?inline'
import * as framework from 'vue'

export const pluginLibraries = { framework, widgetKit }

// before all other styles, so that what the page has changed of the widgets stays changed
document.head.prepend(Object.assign(document.createElement('style'), { textContent: widgetStyles }))
