/** A name's middle, and its width, in pixels. */
export type PlacedLabel = { x: number; y: number; width: number }

/** How far each one goes up so that none covers another. Short names stay at their heads, then those in front. */
export function spreadLabels(labels: PlacedLabel[], height: number) {
  const placed: PlacedLabel[] = []
  const up = labels.map(() => 0)
  const inTurn = labels
    .map((label, index) => ({ ...label, index }))
    .sort((a, b) => a.width - b.width || b.y - a.y)
  for (const label of inTurn) {
    const covers = (other: PlacedLabel) =>
      Math.abs(other.x - label.x) < (other.width + label.width) / 2 && Math.abs(other.y - label.y) < height
    for (let other = placed.find(covers); other; other = placed.find(covers)) label.y = other.y - height
    placed.push(label)
    up[label.index] = labels[label.index]!.y - label.y
  }
  return up
}
