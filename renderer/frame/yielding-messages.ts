const CONTROLS = 'button, a, input, textarea, select, summary, [role=slider], [contenteditable=true]'

/** A passing message steps aside for the pointer where something lies under it that can be pressed. */
export function installYieldingMessages() {
  const messages = document.getElementsByClassName('el-message')
  const yieldTo = ({ clientX: x, clientY: y }: PointerEvent) => {
    for (const message of messages) {
      const { left, right, top, bottom } = message.getBoundingClientRect()
      const isOver = x > left && x < right && y > top && y < bottom
      message.classList.toggle('is-aside', isOver && isPassing(message) && coversControl(message, x, y))
    }
  }
  window.addEventListener('pointermove', yieldTo, { capture: true, passive: true })
}

/** One that stays until it is closed, or has a button, is to be reached itself. */
const isPassing = (message: Element) => !message.querySelector('button, a, summary, .el-message__closeBtn')

function coversControl(message: Element, x: number, y: number) {
  const below = document.elementsFromPoint(x, y).find(element => !message.contains(element))
  return below?.closest(CONTROLS) != null
}
