/** Lets the user choose files; none when they cancel. `accept` is as file inputs have it. */
export function pickFiles({ accept = '', multiple = true } = {}) {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple })
  const { promise, resolve } = Promise.withResolvers<File[]>()
  input.onchange = input.oncancel = () => resolve([...(input.files ?? [])])
  input.click()
  return promise
}
