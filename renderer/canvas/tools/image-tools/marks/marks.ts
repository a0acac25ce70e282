import { computed, shallowReactive, toRefs } from 'vue'
import { failure } from '#contracts/errors'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { Size } from '#renderer/canvas/core/graph/box'

export type MarkTool = 'brush' | 'eraser' | 'rectangle' | 'circle' | 'text'
/** Marks are saved with the picture; in "inpaint" they tell a model where to redraw. */
export type MarkMode = 'mark' | 'inpaint'
/** A model takes its region painted, or as boxes. */
export type RegionKind = 'mask' | 'annotation'

/** One step of the history, in the picture's own pixels. */
export type ImageMarkStroke = {
  tool: MarkTool | 'clear'
  color: string
  /** Of the line, or of the letters. */
  size: number
  /** A path, two opposite corners, or where a text begins. */
  points: CanvasPoint[]
  text?: string
}

export type Marks = ReturnType<typeof createMarks>

export const MARK_COLOR = '#ff4545'

/** All strokes, and how many of them count: the others can be redone. */
export type Drawn = { history: readonly ImageMarkStroke[]; position: number }
export const NOTHING_DRAWN: Drawn = { history: [], position: 0 }

/** What has been drawn on a picture, with a history of its own. */
export function createMarks(mode: MarkMode, size: Size, drawn = shallowReactive({ ...NOTHING_DRAWN })) {
  const { history, position } = toRefs(drawn)
  /** The strokes that are to be seen. */
  const strokes = computed(() => {
    const applied = history.value.slice(0, position.value)
    return applied.slice(applied.findLastIndex(({ tool }) => tool === 'clear') + 1)
  })

  function commit(...added: ImageMarkStroke[]) {
    if (!added.length) return
    history.value = [...history.value.slice(0, position.value), ...added]
    position.value = history.value.length
  }

  return {
    mode,
    size,
    history,
    position,
    strokes,
    canUndo: computed(() => position.value > 0),
    canRedo: computed(() => position.value < history.value.length),
    hasMarks: computed(() => strokes.value.some(({ tool }) => tool !== 'eraser')),
    commit,
    clear: () => commit({ tool: 'clear', color: '', size: 0, points: [] }),
    undo: () => void (position.value = Math.max(0, position.value - 1)),
    redo: () => void (position.value = Math.min(history.value.length, position.value + 1)),
  }
}

/** For strokes that weren't drawn by hand. */
export function assertStroke(
  { tool, points, text }: ImageMarkStroke,
  { mode, size }: Marks,
  region: RegionKind,
) {
  if (points.some(({ x, y }) => x > size.width || y > size.height)) throw failure('标记坐标超出原图范围')
  if ((tool === 'rectangle' || tool === 'circle') && points.length !== 2)
    throw failure('矩形和圆形需要两个对角点')
  if (tool === 'text' && !text?.trim()) throw failure('文字标记需要 text')
  const allowed = region === 'annotation' ? ['rectangle'] : ['brush', 'eraser', 'rectangle']
  if (mode === 'inpaint' && !allowed.includes(tool)) throw failure('当前局部重绘选区不支持该标记工具')
}

/** The rectangles as a model takes them: left, top, right and bottom, in fractions of the picture. */
export function markedBoxes({ strokes, size: { width, height } }: Marks) {
  return strokes.value.flatMap(({ tool, points: [from, to] }) => {
    if (tool !== 'rectangle' || !from || !to || from.x === to.x || from.y === to.y) return []
    const corner = (pick: typeof Math.min) => [pick(from.x, to.x) / width, pick(from.y, to.y) / height]
    return { tool: 'box', box: [...corner(Math.min), ...corner(Math.max)] }
  })
}
