/** Where the pointer is over an element: from 0 at its left and top to 1 at its right and bottom, and beyond outside. */
export function pointerPlace(element: Element, { clientX, clientY }: MouseEvent) {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: width && (clientX - left) / width, y: height && (clientY - top) / height }
}
