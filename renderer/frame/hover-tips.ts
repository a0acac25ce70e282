const SHOW_AFTER_MS = 300
const MARGIN = 8
const NO_TARGETS =
  'input, textarea, select, [contenteditable]:not([contenteditable=false]), iframe, svg, svg *'

/**
 * Gives every element with a `title` our own tip in place of the browser's: sooner, and with its shortcut as a key.
 * A text that is cut off shows whole in one, as no layout has room for every language.
 */
export function installHoverTips() {
  const tip = document.createElement('div')
  tip.className = 'hover-tip'
  tip.role = 'tooltip'
  tip.hidden = true
  const label = tip.appendChild(document.createElement('span'))
  const key = tip.appendChild(document.createElement('kbd'))
  document.body.append(tip)

  let target: HTMLElement | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  /** A button that does something else now isn't what the tip speaks of. */
  const renamed = new MutationObserver(() => hide())
  /** What is taken away under a resting pointer sends no event of its own. */
  const vanished = new ResizeObserver(() => target?.getClientRects().length || hide())

  const hide = () => {
    renamed.disconnect()
    vanished.disconnect()
    clearTimeout(timer)
    target = undefined
    tip.hidden ||= true // at every turn of the wheel
  }

  const show = () => {
    if (target) takeTitle(target) // it may have got another while the tip was waiting
    const place = target?.isConnected && target.getBoundingClientRect()
    if (!place || !place.width || !place.height) return
    const text = target!.dataset.tip ?? cutText(target!)
    if (!text) return
    const parts = splitTip(text)
    label.textContent = parts.label
    key.textContent = parts.key
    key.hidden = !parts.key
    tip.hidden = false
    renamed.observe(target!, { attributeFilter: ['title'] })
    vanished.observe(target!)
    const { width, height } = tip.getBoundingClientRect()
    const left = place.left + (place.width - width) / 2
    const above = place.top - height - MARGIN
    tip.style.left = `${Math.round(Math.max(MARGIN, Math.min(left, innerWidth - width - MARGIN)))}px`
    tip.style.top = `${Math.round(above < MARGIN ? place.bottom + MARGIN : above)}px`
  }

  const enter = ({ target: under, buttons }: PointerEvent) => {
    const found = under instanceof Element ? tipTarget(under) : undefined
    if (!found || found === target || buttons) return // who drags something over it asks nothing
    hide()
    takeTitle(found)
    target = found
    timer = setTimeout(show, SHOW_AFTER_MS)
  }

  const leave = ({ relatedTarget }: PointerEvent) => {
    if (target && !(relatedTarget instanceof Node && target.contains(relatedTarget))) hide()
  }

  const anywhere = { capture: true, passive: true }
  document.addEventListener('pointerover', enter, anywhere)
  document.addEventListener('pointerout', leave, anywhere)
  for (const event of ['pointerdown', 'keydown', 'wheel']) document.addEventListener(event, hide, anywhere)
  window.addEventListener('blur', hide)
}

function tipTarget(element: Element) {
  const found = element.closest<HTMLElement>('[title], [data-tip]') ?? element.closest<HTMLElement>('button')
  const target = found ?? (element as HTMLElement)
  return target.matches(NO_TARGETS) ? undefined : target
}

function cutText(target: HTMLElement) {
  const pieces = target.matches('button')
    ? [target, ...target.querySelectorAll<HTMLElement>('span')]
    : [target]
  return pieces
    .filter(isCut)
    .map(piece => piece.innerText)
    .join('\n')
}

function isCut(element: HTMLElement) {
  if (getComputedStyle(element).textOverflow !== 'ellipsis') return false
  const whole = document.createRange()
  whole.selectNodeContents(element)
  return whole.getBoundingClientRect().width > element.getBoundingClientRect().width + 1
}

/** The browser would show the title as well, so it moves. Whoever had no other name keeps it as one, also later. */
function takeTitle(element: HTMLElement) {
  const { title, ariaLabel, dataset } = element
  if (!title) return
  if (!element.textContent?.trim() && (!ariaLabel || ariaLabel === dataset.tip)) element.ariaLabel = title
  dataset.tip = title
  element.removeAttribute('title')
}

const LONGEST_LINE = 40
const SHORTCUT = /^(.*?)[\s,，]*[(（]?((?:[⌘⌥⇧⌃]|(?:Ctrl|Cmd|Alt|Shift|Option)\+)+[^\s()（）]{1,8})[)）]?$/
const SINGLE_KEY = /^(.*?)[\s,，]*[(（]([A-Z\d])[)）]$/

/** "Save (⌘S)" is a label and a key. */
export function splitTip(text: string) {
  const match = text.length > LONGEST_LINE ? undefined : (SHORTCUT.exec(text) ?? SINGLE_KEY.exec(text))
  return match ? { label: match[1]!, key: match[2]! } : { label: text, key: '' }
}
