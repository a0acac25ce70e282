/**
 * Gives the ids in a drawing a prefix of its own. Two drawings on one page would otherwise share their gradients,
 * and lose them when the first one goes.
 */
export function uniquifySvgIds(markup: string, prefix: string) {
  const base = prefix.replace(/[^\w-]/g, '_')
  const names = new Map<string, string>()
  for (const [, , id] of markup.matchAll(/\sid=(["'])(.*?)\1/g)) names.set(id!, `${base}-${names.size}`)
  const rename = (whole: string, before: string, id: string, after: string) =>
    names.has(id) ? before + names.get(id) + after : whole
  return markup
    .replace(/(\sid=["'])(.*?)(["'])/g, rename)
    .replace(/(url\(\s*["']?#)(.*?)(["']?\s*\))/g, rename)
    .replace(/(\s(?:xlink:)?href=["']#)(.*?)(["'])/g, rename)
}
