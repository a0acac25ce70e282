import { keepKeys } from '#renderer/canvas/core/commands/aimed-at-canvas'

const stop = (event: Event) => event.stopPropagation()

/** For `v-on` of controls inside a node: what is done there neither moves the canvas nor sets off its shortcuts. */
export const keepFromCanvas = {
  pointerdown: stop,
  mousedown: stop,
  dblclick: stop,
  click: stop,
  keydown: keepKeys,
}
