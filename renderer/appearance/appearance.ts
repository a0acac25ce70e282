import { shallowRef } from 'vue'
import { computeThemeTokens, normalizeAppearance } from './theme-tokens.ts'

let current = normalizeAppearance()

/** The scheme on the screen now, for views that draw their own colours. */
export const colorScheme = shallowRef<'light' | 'dark'>('dark')

/** Follows the system between light and dark from here on. */
export function followSystemScheme() {
  systemDark().addEventListener('change', applyAppearance)
}

const systemDark = () => matchMedia('(prefers-color-scheme: dark)')

/** Takes the `ui` section of the settings record. */
export function setAppearance(ui: Parameters<typeof normalizeAppearance>[0]) {
  current = normalizeAppearance(ui)
  applyAppearance()
}

function applyAppearance() {
  const { scheme, tokens } = computeThemeTokens(current, systemDark().matches)
  const root = document.documentElement
  root.dataset.clientAppearance = current.theme
  root.dataset.clientScheme = scheme
  root.style.colorScheme = scheme
  for (const [name, value] of Object.entries(tokens)) root.style.setProperty(name, value)
  document.querySelector('meta[name=theme-color]')?.setAttribute('content', tokens['--color-canvas']!)
  colorScheme.value = scheme
  // The window shows its own background while it is resized; painting it is a courtesy.
  window.quorDesktop?.setWindowBackground(tokens['--color-abyss']!).catch(() => undefined)
}
