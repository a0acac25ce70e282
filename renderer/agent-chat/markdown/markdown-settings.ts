import { computed, h, markRaw, type Component, type FunctionalComponent, type VNode } from 'vue'
import {
  NODE_RENDERERS,
  postNormalize,
  preloadAsyncComponents,
  UI,
  type HtmlNode,
  type LocaleConfig,
  type StreamMarkdownProps,
} from 'vue-stream-markdown'
import { msg } from '#contracts/i18n/message'
import { translateUi } from '#renderer/i18n'
import { escapeStackedOverlay } from './escape-stacked-overlay.ts'
import MarkdownCode from './markdown-code.vue'
import MarkdownImage from './markdown-image.vue'
import MarkdownLink from './markdown-link.vue'
import { resolveReferences } from './resolve-references.ts'
import SafeMathRenderer from './safe-math-renderer.vue'
import { keepSingleTildes } from './single-tildes.ts'
import { withoutPictureDiagrams } from './without-picture-diagrams.ts'

/** The renderer would drop tags, and `List<T>` with them. */
const HtmlAsText: FunctionalComponent<{ node: HtmlNode }> = ({ node }) =>
  h('span', { class: 'messageMarkdown__html' }, node.value)
HtmlAsText.inheritAttrs = false

/** The renderer's buttons have a tip, and no name. */
const NamedButton: FunctionalComponent<{ name?: string }> = (props, { slots }) =>
  h(UI.Button as Component, { ...props, 'aria-label': props.name }, slots)
NamedButton.inheritAttrs = false

/** The box of a task has no name; its words come one by one. */
const nameBox = ({ el }: VNode) =>
  (el as Element).querySelector?.(':scope > p > input')?.setAttribute('aria-label', el!.textContent)
const NamedTask: FunctionalComponent = (_, { attrs }) =>
  h(NODE_RENDERERS.listItem as Component, { ...attrs, onVnodeMounted: nameBox, onVnodeUpdated: nameBox })
NamedTask.inheritAttrs = false

/** What a diagram's own directives may not touch: they would lift the limits below, and restyle the app. */
const DIAGRAM_LIMITS = [
  ...['secure', 'securityLevel', 'startOnLoad', 'maxTextSize', 'suppressErrorRendering', 'maxEdges'], // its own
  ...['htmlLabels', 'themeCSS', 'fontFamily', 'altFontFamily'],
]

/** What models write is data: nothing of it runs, and nothing is loaded from a content network. */
export const markdownSettings = markRaw<StreamMarkdownProps>({
  enableAnimate: false,
  shikiOptions: { theme: ['github-light', 'github-dark'] },
  // with HTML labels a diagram would load any address
  mermaidOptions: {
    renderer: 'vanilla',
    theme: ['neutral', 'dark'],
    config: { securityLevel: 'strict', htmlLabels: false, secure: DIAGRAM_LIMITS },
  },
  previewers: { components: { html: false as never } },
  linkOptions: { safetyCheck: false },
  imageOptions: { referrerPolicy: 'no-referrer' },
  cdnOptions: { shiki: false, mermaid: false, beautifulMermaid: false, katex: false },
  postNormalize: tree => withoutPictureDiagrams(resolveReferences(keepSingleTildes(postNormalize(tree)))),
  components: {
    Button: NamedButton,
    Alert: escapeStackedOverlay(UI.Alert, true),
    Modal: escapeStackedOverlay(UI.Modal),
  },
  nodeRenderers: {
    html: HtmlAsText,
    ...{ math: SafeMathRenderer, inlineMath: SafeMathRenderer }, // its types don't know these kinds
    image: MarkdownImage,
    link: MarkdownLink,
    inlineCode: MarkdownCode,
    listItem: NamedTask,
  },
})

export const asOneBlock = (text: string) => [text]

/** Each kind of node loads by itself, and a first text would be drawn without them, at no height. */
export const preloadRenderers = () =>
  Promise.all([preloadAsyncComponents(NODE_RENDERERS), preloadAsyncComponents(UI)])

export const markdownLabels = computed<LocaleConfig>(() => ({
  button: {
    zoomIn: translateUi('放大'),
    zoomOut: translateUi('缩小'),
    resetZoom: translateUi('重置缩放'),
    preview: translateUi('预览'),
    source: translateUi('代码'),
    collapse: translateUi('折叠'),
    copy: translateUi('复制'),
    copied: translateUi('已复制'),
    download: translateUi('下载'),
    minimize: translateUi('最小化'),
    maximize: translateUi('最大化'),
    flipY: translateUi('垂直翻转'),
    flipX: translateUi('水平翻转'),
    rotateLeft: translateUi('向左旋转'),
    rotateRight: translateUi('向右旋转'),
    previous: translateUi('上一个'),
    next: translateUi('下一个'),
    back: translateUi('返回'),
    confirm: translateUi('确认'),
    cancel: translateUi('取消'),
  },
  error: {
    vanilla: translateUi('错误'),
    image: translateUi('图片加载失败'),
    mermaid: notRendered('Mermaid'),
    katex: notRendered('KaTeX'),
    harden: translateUi('已拦截'),
  },
  link: {
    title: translateUi('打开外部链接？'),
    description: translateUi('你即将访问外部网站'),
    copy: translateUi('复制链接'),
    open: translateUi('打开链接'),
  },
}))

const notRendered = (syntax: string) => translateUi(msg`${syntax} 渲染失败`)
