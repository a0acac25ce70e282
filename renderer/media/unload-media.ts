/** Stops a player and lets go of its file: one that is only dropped keeps its connection and its decoder. */
export function unloadMedia(player?: HTMLMediaElement | null) {
  player?.pause()
  player?.removeAttribute('src')
  player?.load()
}
