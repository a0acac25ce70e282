/** Starts the page anew; the desktop app saves first. */
export function reloadWindow() {
  if (window.quorDesktop) return window.quorDesktop.reload()
  location.reload()
}
