/** Lets the page attend to the user. Unlike a frame or a timer, it comes back at once while the window is hidden. */
export const nextTurn = () =>
  new Promise<void>(resolve => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
