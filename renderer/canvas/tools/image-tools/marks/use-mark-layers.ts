import { onBeforeUnmount, watch, type Ref } from 'vue'
import type { ImageMarkStroke, Marks } from './marks.ts'
import { paintStroke } from './paint-marks.ts'

/** More than the screen shows of a node. Only what is saved is painted in all of the picture's pixels. */
const MOST_PIXELS = 2_000_000

type Layer = Readonly<Ref<HTMLCanvasElement | null>>

/** Shows finished strokes on one layer, and the one that is being drawn on another: a move paints only that. */
export function useMarkLayers(
  finished: Layer,
  drawing: Layer,
  { mode, size }: Pick<Marks, 'mode' | 'size'>,
  strokes: () => readonly ImageMarkStroke[],
) {
  const scale = Math.sqrt(MOST_PIXELS / (size.width * size.height))
  const pixels = { width: Math.ceil(size.width * scale), height: Math.ceil(size.height * scale) }

  function surfaceOf(layer: Layer, { wiped = false } = {}) {
    const surface = layer.value!.getContext('2d')!
    surface.setTransform(pixels.width / size.width, 0, 0, pixels.height / size.height, 0, 0)
    if (wiped) surface.clearRect(0, 0, size.width, size.height)
    return surface
  }

  let painted: readonly ImageMarkStroke[] = []
  function show({ anew = false } = {}) {
    const wanted = strokes()
    const goesOn = !anew && painted.every((stroke, index) => stroke === wanted[index])
    const surface = surfaceOf(finished, { wiped: !goesOn })
    for (const stroke of wanted.slice(goesOn ? painted.length : 0)) paintStroke(surface, stroke, mode)
    painted = wanted
  }
  watch([strokes, finished], () => finished.value && show(), { flush: 'post' })
  onBeforeUnmount(() => [finished, drawing].forEach(layer => (layer.value!.width = 0)))

  return {
    pixels,
    /** The stroke as far as it has come. An eraser works on what is finished. */
    preview(stroke: ImageMarkStroke) {
      const isShape = stroke.tool === 'rectangle' || stroke.tool === 'circle'
      const surface = surfaceOf(stroke.tool === 'eraser' ? finished : drawing, { wiped: isShape })
      paintStroke(surface, { ...stroke, points: stroke.points.slice(-2) }, mode)
    },
    /** The stroke has been committed, or dropped. */
    endPreview({ tool }: ImageMarkStroke) {
      if (!drawing.value) return
      surfaceOf(drawing, { wiped: true })
      show({ anew: tool === 'eraser' })
    },
  }
}
