import { onScopeDispose, shallowRef } from 'vue'
import type { Asset } from './assets.ts'

const UNSEEN = 1.33
const SOUND = 1.6

/** The shapes of the pictures that have been seen. Those learnt in one frame change the layout once. */
export function useRatios() {
  const known = shallowRef(new Map<string, number>())
  const learnt = new Map<string, number>()
  let frame = 0
  onScopeDispose(() => cancelAnimationFrame(frame))

  return {
    ratioOf: ({ kind, path }: Asset) => (kind === 'audio' ? SOUND : (known.value.get(path) ?? UNSEEN)),
    learn({ path }: Asset, { naturalWidth, naturalHeight }: HTMLImageElement) {
      const ratio = Math.min(2.2, Math.max(0.62, naturalWidth / naturalHeight))
      if (!naturalHeight || known.value.get(path) === ratio) return
      learnt.set(path, ratio)
      frame ||= requestAnimationFrame(() => {
        frame = 0
        known.value = new Map([...known.value, ...learnt])
        learnt.clear()
      })
    },
  }
}
