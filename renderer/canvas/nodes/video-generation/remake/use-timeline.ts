import { clamp } from '@vueuse/core'
import { computed, ref, shallowRef, watch, type Ref } from 'vue'
import {
  remakeLimits,
  type RemakeRange,
  type SegmentRemakeDraft,
} from '#renderer/canvas/tools/video/rules/remake-draft'
import { pointerPlace, usePointerDrag } from '#renderer/kit'
import {
  areValidRanges,
  changedRange,
  inOrder,
  newRangeAt,
  withRange,
  type RangeGrip,
} from './timeline-ranges.ts'

/** A hand that clicks moves a little; so many pixels are a drag. */
const LEAST_DRAG = 4

export type TimelineOptions = {
  lane: Readonly<Ref<HTMLElement | null>>
  draft: () => SegmentRemakeDraft
  disabled: () => boolean
  /** Gets each change as a whole new list. */
  report: (ranges: RemakeRange[]) => void
}

/** What pointer and keys do to the ranges of a draft. Nothing that isn't valid is ever reported. */
export function useTimeline({ lane, draft, disabled, report }: TimelineOptions) {
  /** In hundredths, as ranges are stored: one at the end doesn't get shorter by that. */
  const duration = computed(() => Math.floor(Math.max(0, draft().source.duration) * 100 + 1e-6) / 100 || 0)
  const ranges = computed(() => inOrder(draft().ranges))
  const editable = computed(() => !disabled() && duration.value >= remakeLimits.shortestChosen)
  const selected = ref<string>()
  /** A translation key. */
  const status = ref('')
  /** The ranges while one is being dragged. */
  const preview = shallowRef<RemakeRange[]>()
  const drag = usePointerDrag()
  const isValid = (list: RemakeRange[]) => areValidRanges(list, duration.value)
  const isFree = () => editable.value && !drag.dragging() && isValid(ranges.value)

  watch([() => JSON.stringify(draft()), disabled], () => {
    drag.stop()
    status.value = ''
    if (!ranges.value.some(({ id }) => id === selected.value)) selected.value = undefined
  })

  const timeAt = (event: PointerEvent) => clamp(pointerPlace(lane.value!, event).x, 0, 1) * duration.value

  function newRange(time: number, until?: number, id: string = crypto.randomUUID()) {
    const made = newRangeAt(time, ranges.value, duration.value, id, until)
    status.value = typeof made === 'string' ? made : ''
    return typeof made === 'string' ? undefined : made
  }

  /** On a grip of a range; without one it makes a range, which a drag stretches over what it covers. */
  function press(event: PointerEvent, held?: RemakeRange, grip: RangeGrip = 'move') {
    if (event.button !== 0 || !isFree()) return
    const anchor = timeAt(event)
    const range = held ?? newRange(anchor)
    if (!range) return
    const [base, before] = [ranges.value, selected.value]
    preview.value = withRange(base, range)
    selected.value = range.id
    status.value = ''
    function rangeUnder(moved: PointerEvent) {
      const time = timeAt(moved)
      if (held) return changedRange(range!, grip, time - anchor, base, duration.value)
      const isDrag = Math.abs(moved.clientX - event.clientX) >= LEAST_DRAG
      return (isDrag && newRange(anchor, time, range!.id)) || range!
    }
    drag.start(event, () => ({
      move: moved => (preview.value = withRange(base, rangeUnder(moved))),
      end(released) {
        const list = preview.value!
        preview.value = undefined
        if (released && isValid(list)) report(list)
        else selected.value = before
      },
    }))
  }

  function addAt(time: number) {
    const range = isFree() && newRange(clamp(time, 0, duration.value))
    if (!range) return
    report(withRange(ranges.value, range))
    selected.value = range.id
  }

  function nudge(range: RemakeRange, grip: RangeGrip, by: number) {
    const list = withRange(ranges.value, changedRange(range, grip, by, ranges.value, duration.value))
    if (editable.value && !drag.dragging() && isValid(list)) report(list)
  }

  function removeSelected() {
    const gone = selected.value
    if (disabled() || !gone) return
    drag.stop()
    report(ranges.value.filter(({ id }) => id !== gone))
    selected.value = undefined
    lane.value?.focus()
  }

  return {
    duration,
    editable,
    selected,
    status,
    shown: computed(() => preview.value ?? ranges.value),
    dragging: drag.dragging,
    press,
    addAt,
    nudge,
    removeSelected,
    escape: () => (drag.dragging() ? drag.stop() : (selected.value = undefined)),
  }
}
