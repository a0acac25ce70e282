import { Direction, EditorView } from '@codemirror/view'

type Coords = { x: number; y: number }
type Place = { pos: number; assoc: -1 | 1 }

/**
 * Where a line is read in both directions, as "المشهد 12", the letter that stands outermost isn't its last one. Whoever
 * clicks beside the words, or presses Home or End, means the end of the line all the same.
 */
export class LineEndsView extends EditorView {
  override posAndSideAtCoords(coords: Coords, precise: false): Place
  override posAndSideAtCoords(coords: Coords, precise?: boolean): Place | null
  override posAndSideAtCoords(coords: Coords, precise?: boolean) {
    const found = super.posAndSideAtCoords(coords, precise as false) as Place | null
    return found && (this.#endBeside(coords, found) ?? found)
  }

  override posAtCoords(coords: Coords, precise: false): number
  override posAtCoords(coords: Coords): number | null
  override posAtCoords(coords: Coords, precise?: boolean) {
    return this.posAndSideAtCoords(coords, precise)?.pos ?? null
  }

  #endBeside({ x }: Coords, { pos, assoc }: Place): Place | undefined {
    const line = this.state.doc.lineAt(pos)
    const row = this.bidiSpans(line).length > 1 && this.coordsAtPos(pos, assoc)
    if (!row) return
    const isInRow = ({ top, bottom }: { top: number; bottom: number }) => top < row.bottom && bottom > row.top
    const { node } = this.domAtPos(line.from)
    const words = document.createRange()
    words.selectNodeContents((node instanceof Element ? node : node.parentElement!).closest('.cm-line')!)
    const letters = [...words.getClientRects()].filter(isInRow)
    const isRight = letters.every(({ right }) => x >= right)
    if (!isRight && !letters.every(({ left }) => x <= left)) return
    const isLast = isRight === (this.textDirectionAt(line.from) === Direction.LTR)
    const end: Place = isLast ? { pos: line.to, assoc: -1 } : { pos: line.from, assoc: 1 }
    const endRow = this.coordsAtPos(end.pos, end.assoc)
    return endRow && isInRow(endRow) ? end : undefined
  }
}
