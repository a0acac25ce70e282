import { PhFilmStrip, PhMountains, PhTShirt } from '@phosphor-icons/vue'

/** Ready starts: a new project with a prompt on its canvas. Their texts are `shell.play.` and the key. */
export const playTemplates = [
  { key: 'wardrobe', icon: PhTShirt },
  { key: 'scene', icon: PhMountains },
  { key: 'space', icon: PhFilmStrip },
] as const

export type PlayKey = (typeof playTemplates)[number]['key']

const isPlayKey = (value: unknown): value is PlayKey => playTemplates.some(({ key }) => key === value)

/** The start that a link into the app asks for, once: the address forgets it. */
export function takePlayFromAddress() {
  const address = new URL(location.href)
  const play = address.searchParams.get('play')
  if (!isPlayKey(play)) return undefined
  address.searchParams.delete('play')
  history.replaceState(history.state, '', address)
  return play
}
