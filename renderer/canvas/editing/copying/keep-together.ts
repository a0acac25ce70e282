import type { CanvasNode } from '#creative-core/canvas-document'

/**
 * Marks copies that keep the names of their originals on the same canvas: a storyboard among them then means these, and
 * that of the originals goes on meaning its own.
 */
export function keepTogether(copies: readonly CanvasNode[]) {
  const marks = new Map<unknown, string>()
  for (const copy of copies) {
    const earlier = copy.data?.copiedWith
    if (!marks.has(earlier)) marks.set(earlier, [earlier, crypto.randomUUID()].filter(Boolean).join('/'))
    copy.data = { ...copy.data, copiedWith: marks.get(earlier) }
  }
}
