import type { PageChannel } from './channel.ts'
import type { claimEvent } from './claim-event.ts'

/** Runs in every frame: no key reaches the browser but those that edit text. The app's menu gets the others. */
export function holdShortcuts({ notify }: PageChannel, claim: typeof claimEvent) {
  const editing =
    /^(Shift\+F10|CommandOrControl\+([ACVXYZ]|Shift\+[VZ]|(Shift\+)?(Arrow\w+|Home|End)|Backspace|Delete|Insert))$/

  function accelerator(event: KeyboardEvent) {
    // the browser's shortcuts go by key code, which is the Latin letter on every keyboard layout
    const latin = /^[0-9A-Z]$/.exec(String.fromCharCode(event.keyCode))?.[0]
    const special = /^(F\d+|Browser\w+)$/.test(event.key) || (event.shiftKey && event.key === 'Escape')
    const held = event.ctrlKey || event.metaKey || event.altKey
    const typing = event.getModifierState('AltGraph') || /^(Control|Shift|Alt|Meta)$/.test(event.key)
    if (typing || !(held || special)) return null
    return [
      (event.ctrlKey || event.metaKey) && 'CommandOrControl',
      event.altKey && 'Alt',
      event.shiftKey && 'Shift',
      special ? event.key : (latin ?? event.key),
    ]
      .filter(Boolean)
      .join('+')
  }

  const holdZoom = (event: WheelEvent) => event.ctrlKey && claim(event)
  const zoomOptions = { capture: true, passive: false }

  addEventListener(
    'keydown',
    event => {
      // wheel listeners that may prevent slow scrolling down, so this one lives only while it is needed
      if (event.key === 'Control') addEventListener('wheel', holdZoom, zoomOptions)
      const keys = accelerator(event)
      if (keys && !editing.test(keys)) claim(event, () => event.repeat || notify('shortcut', keys))
    },
    true,
  )
  addEventListener(
    'keyup',
    event => event.key === 'Control' && removeEventListener('wheel', holdZoom, zoomOptions),
    true,
  )
}
