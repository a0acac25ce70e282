/** Held here, or an input is collected as garbage while its dialog is open, and the answer is lost. */
const open = new Set<HTMLInputElement>()

/** Lets the user choose files; none when they cancel. `accept` is as file inputs have it. */
export async function pickFiles({ accept = '', multiple = true } = {}) {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple })
  const { promise, resolve } = Promise.withResolvers<void>()
  input.onchange = input.oncancel = () => resolve()
  open.add(input)
  input.click()
  await promise
  open.delete(input)
  return [...(input.files ?? [])]
}
