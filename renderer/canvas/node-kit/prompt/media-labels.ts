const generic = new Set([
  '图片',
  '图片生成',
  '未命名节点',
  'Image',
  'Image generation',
  'Unnamed node',
  'files',
  'reference',
])

const uuid = /[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}/gi
const longId = /(?<![\da-f])[\da-f]{24,64}(?![\da-f])/gi

/** What to call a file: its label, else its file's name, unless that only names a kind or holds an id. */
export function chooseMediaLabel(
  label: string,
  url: string,
  fallback: string,
  placeholders: readonly string[] = [],
) {
  const usable = (text: string) =>
    text && !generic.has(text) && !placeholders.includes(text) && saysMoreThanAnId(text)
  return [label.trim(), fileName(url)].find(usable) ?? fallback
}

function saysMoreThanAnId(text: string) {
  const name = text.replace(/\.[\da-z]{1,8}$/i, '')
  const rest = name.replace(uuid, '').replace(longId, '')
  return rest === name || !/^[\s._\-\d]*$/.test(rest)
}

function fileName(url: string) {
  const name = url.split(/[?#]/, 1)[0]!.split(/[\\/]/).at(-1)!
  try {
    return decodeURIComponent(name).trim()
  } catch {
    return name.trim()
  }
}
