import { clamp } from '@vueuse/core'
import { usePointerDrag } from '#renderer/kit'
import { wrapAzimuth, type Direction } from './directions.ts'

/** Degrees for each pixel. */
const PACE = { x: 0.8, y: -0.6 }
const ARROWS: Record<string, [number, number]> = {
  ArrowRight: [1, 0],
  ArrowLeft: [-1, 0],
  ArrowUp: [0, 1],
  ArrowDown: [0, -1],
}

/** Moves a light or a camera around the picture by its handle, with the pointer or the arrow keys, in whole degrees. */
export function useDirectionHandle(highest: number, move: (direction: Direction) => void) {
  const drag = usePointerDrag()
  const turn = ({ azimuth, elevation }: Direction, around: number, up: number) =>
    move({
      azimuth: Math.round(wrapAzimuth(azimuth + around)),
      elevation: Math.round(clamp(elevation + up, -highest, highest)),
    })

  return {
    stop: drag.stop,
    press(event: PointerEvent, { azimuth, elevation }: Direction) {
      drag.start(event, () => {
        ;(event.currentTarget as HTMLElement).focus({ preventScroll: true })
        return { move: (_, { x, y }) => turn({ azimuth, elevation }, x * PACE.x, y * PACE.y) }
      })
    },
    key(event: KeyboardEvent, from: Direction) {
      const arrow = ARROWS[event.key]
      if (!arrow) return
      event.preventDefault()
      const step = event.shiftKey ? 1 : 5
      turn(from, arrow[0] * step, arrow[1] * step)
    },
  }
}
