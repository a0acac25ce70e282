const stop = (event: Event) => event.stopPropagation()

/** For `v-on` of controls inside a node: what is done there doesn't move the canvas. */
export const keepFromCanvas = {
  pointerdown: stop,
  mousedown: stop,
  dblclick: stop,
  click: stop,
}
