/*
 * Describes the viewers for Markdown, text, pictures, sound and video, and canvas nodes as fixed
 * metadata. Each entry goes through builtIn, which fills in the fields it leaves out, and lineIcon
 * turns its drawing into a data URL, so no icon has to be fetched.
 */
import type { ExtMetadata } from '#contracts/plugins/file-extension'

/**
 * Must stand above the list, whose icons are drawn while the module loads; builtIn and lineIcon
 * may stand below it, since function declarations are hoisted.
 */
const FRAME = '<rect x="3" y="4" width="18" height="16" rx="3"/>'
/**
 * With corners at 3.5 and 13.5 the tiles form a grid: the first ends at 10.5, which leaves a gap
 * of 3.
 */
const tile = (x: number, y: number) => `<rect x="${x}" y="${y}" width="7" height="7" rx="2"/>`

/** The file viewers that come with the app. They have no script: the page has their views. */
export const BUILTIN_EXTS: readonly ExtMetadata[] = [
  builtIn({
    id: 'ext-md',
    displayName: 'Markdown',
    icon: lineIcon('#7aa2f7', `${FRAME}<path d="M6.5 15V9l2.5 3 2.5-3v6M16 9v6m-2-2 2 2 2-2"/>`),
    extensions: ['md', 'markdown'],
    text: true,
  }),
  builtIn({
    id: 'ext-txt',
    displayName: '文本编辑器',
    icon: lineIcon(
      '#4e9fff',
      '<path d="M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8zv5h5M9 13h6M9 17h4"/>',
    ),
    extensions: ['txt', 'log', 'json', 'jsonc', 'csv', 'tsv', 'yaml', 'yml', 'xml', 'toml', 'ini'],
    text: true,
    configRules: [
      {
        type: 'inputNumber',
        field: 'fontSize',
        title: '字号',
        value: 14,
        props: { min: 10, max: 32, step: 1 },
      },
      { type: 'switch', field: 'wordWrap', title: '自动换行', value: true },
    ],
  }),
  builtIn({
    id: 'ext-image',
    displayName: '图片',
    icon: lineIcon('#41b883', `${FRAME}<circle cx="8.5" cy="9.5" r="1.5"/><path d="m21 16-5-5-9 9"/>`),
    extensions: ['jpg', 'jpeg', 'png', 'webp', 'gif', 'bmp', 'svg', 'avif', 'ico'],
    configRules: [{ type: 'switch', field: 'fitToWindow', title: '图片适应窗口', value: true }],
  }),
  builtIn({
    id: 'ext-media',
    displayName: '音视频',
    icon: lineIcon('#4e9fff', `${FRAME}<path d="M10 9v6l5-3z"/>`),
    extensions: ['mp4', 'mp3', 'wav', 'pcm', 'opus'],
  }),
  builtIn({
    id: 'ext-canvasNode',
    displayName: '画布节点',
    icon: lineIcon('#a78bfa', tile(3.5, 3.5) + tile(13.5, 3.5) + tile(3.5, 13.5) + tile(13.5, 13.5)),
    extensions: [],
    resourceKind: 'canvasNode',
  }),
]

function builtIn(
  own: Pick<ExtMetadata, 'id' | 'displayName' | 'icon' | 'extensions'> & Partial<ExtMetadata>,
): ExtMetadata {
  // The entry's own fields come last and win over the defaults, as with the resourceKind of
  // ext-canvasNode.
  return { resourceKind: 'file', version: '1.0.0', readme: '', author: '', configRules: [], ...own }
}

function lineIcon(color: string, drawing: string) {
  // Set on the svg element and inherited by the shapes, so a drawing names no colour itself.
  const pen = `fill="none" stroke="${color}" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round"`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24" viewBox="0 0 24 24" ${pen}>${drawing}</svg>`
  // Without the encoding, the # of the colour would begin a URL fragment and cut the picture off.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}
