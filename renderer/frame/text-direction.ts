import { watch } from 'vue'
import { useLang } from '#renderer/language'

/**
 * The browser gives a text the direction of its first letter, so "Agent" at the beginning of an Urdu sentence would
 * come to its end. On pages that run from right to left, most of the letters decide.
 */
export function followTextDirection() {
  const { dir } = useLang()
  const changes = new MutationObserver(records => {
    for (const { type, target, addedNodes } of records) {
      if (type === 'characterData') direct(target.parentElement)
      else if (target instanceof Element) [target, ...[...addedNodes].flatMap(elementsIn)].forEach(direct)
    }
  })
  watch(
    dir,
    dir => {
      changes.disconnect()
      if (dir === 'ltr') return
      elementsIn(document.body).forEach(direct)
      changes.observe(document.body, { subtree: true, childList: true, characterData: true })
    },
    { immediate: true },
  )
}

const elementsIn = (node: Node) => (node instanceof Element ? [node, ...node.querySelectorAll('*')] : [])

function direct(element: Element | null) {
  if (!element) return
  const own = [...element.childNodes].map(node => (node instanceof Text ? node.data : '')).join('')
  // an editor watches its elements itself, and whoever writes is used to the first letter
  element.toggleAttribute('data-rtl', runsRightToLeft(own) && !element.closest('[contenteditable]'))
}

/** Whether a text that begins with a Latin letter is in a language that runs from right to left. */
export function runsRightToLeft(text: string) {
  if (!/^\P{L}*\p{Script=Latin}/u.test(text)) return false
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0
  return 2 * count(/\p{Script=Arabic}/gu) > count(/\p{Script=Latin}/gu) // the former leave vowels out
}
