import { autoUpdate, useFloating } from '@floating-ui/vue'
import { useEventListener } from '@vueuse/core'
import { computed, onScopeDispose, toValue, watch, type MaybeRefOrGetter, type Ref } from 'vue'
import {
  anchorBox,
  popupPlacement,
  type PopupAnchor,
  type PopupPage,
  type PopupRules,
} from './place-popup.ts'

export type PopupOptions = {
  /** The popup's element while it is shown, teleported to the body. */
  popup: Readonly<Ref<HTMLElement | null | undefined>>
  /** Followed while the page scrolls or the window changes its size. */
  anchor: MaybeRefOrGetter<PopupAnchor | null | undefined>
  rules: MaybeRefOrGetter<PopupRules>
  /** Where else a press leaves it open, such as the field that it makes suggestions for. */
  owner?: MaybeRefOrGetter<Element | null | undefined>
  /** Called on a press outside and on Escape. */
  close: () => void
  /** What gets the focus once the popup has its place. Without it, the focus stays where it is. */
  focus?: (popup: HTMLElement) => HTMLElement | null | undefined
}

/** The popups that are shown, in the order of their opening: a later one belongs to those before it. */
const shown: HTMLElement[] = []

/** Places a menu, list or panel at its anchor, closes it, and gives the focus back. Bind `style` and `onKeydown`. */
export function usePopup({ popup, anchor, rules, owner, close, focus }: PopupOptions) {
  const reference = computed(() => {
    const at = popup.value && toValue(anchor)
    if (!at) return undefined
    return at instanceof Element ? at : { getBoundingClientRect: () => anchorBox(at) }
  })
  /** Measured anew at each opening. */
  const page = computed(() => popup.value && readPage())
  const placing = computed(() => popupPlacement(toValue(rules), page.value || USUAL_PAGE))
  const { floatingStyles, isPositioned, update } = useFloating(reference, popup, {
    open: () => !!popup.value,
    strategy: 'fixed',
    transform: false,
    placement: () => placing.value.placement,
    middleware: () => placing.value.middleware,
    whileElementsMounted: autoUpdate,
  })

  let leave: (() => void) | undefined
  watch(
    popup,
    element => {
      leave?.()
      leave = element ? enter(element, !!focus) : undefined
    },
    { flush: 'sync' },
  )
  onScopeDispose(() => leave?.())

  watch(isPositioned, placed => {
    const first = placed && popup.value && focus?.(popup.value)
    if (!first) return
    first.focus({ preventScroll: true })
    if (first !== popup.value) first.scrollIntoView({ block: 'nearest' })
  })

  function onPress({ target }: PointerEvent) {
    const own = [toValue(anchor), toValue(owner), ...shown.slice(shown.indexOf(popup.value!))]
    const inside = own.some(part => part instanceof Element && part.contains(target as Node))
    if (!inside && !(target as Element).closest?.('.el-popper')) close()
  }
  useEventListener(() => popup.value && document, 'pointerdown', onPress, { capture: true })

  function onKeydown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || !popup.value) return
    event.preventDefault()
    event.stopPropagation()
    close()
  }
  // a pressed button that is disabled while it works loses the focus, and the keys go to the page
  const onLostKey = (event: KeyboardEvent) =>
    event.target === document.body && popup.value === shown.at(-1) && onKeydown(event)
  useEventListener(() => popup.value && document, 'keydown', onLostKey, { capture: true })

  return { style: floatingStyles, onKeydown, update }
}

const TITLE_BAR = 48
const USUAL_PAGE: PopupPage = { rtl: false, textSize: 1, titleBar: TITLE_BAR }

function readPage(): PopupPage {
  const textSize = parseFloat(getComputedStyle(document.documentElement).fontSize) / 16
  const rows = [...document.querySelectorAll('.window-row')].map(row => row.getBoundingClientRect().bottom)
  return { rtl: document.dir === 'rtl', textSize, titleBar: Math.max(TITLE_BAR * textSize, ...rows) }
}

/** Enters a popup among those shown. What it returns takes it out again. */
function enter(popup: HTMLElement, takesFocus: boolean) {
  const before = document.activeElement
  shown.push(popup)
  return () => {
    if (!shown.includes(popup)) return
    shown.splice(shown.indexOf(popup), 1)
    const now = document.activeElement
    const lost = takesFocus && (!now || now === document.body || popup.contains(now))
    if (lost && before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
  }
}
