/**
 * Keeps the browser from answering an event, while the page's code still finds it unanswered and may prevent it as
 * usual. What the page leaves alone goes to `unanswered`.
 */
export function claimEvent(event: Event, unanswered: () => void = () => {}) {
  event.preventDefault()
  let prevented = false
  Object.defineProperties(event, {
    defaultPrevented: { get: () => prevented },
    preventDefault: {
      value: () => {
        prevented = true
      },
    },
  })
  setTimeout(() => {
    if (!prevented) unanswered()
  })
}
