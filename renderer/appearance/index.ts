/** Theme and colours. */

export { colorScheme, followSystemScheme, setAppearance } from './appearance.ts'
export { applyCanvasPerformance, normalizeCanvasPerformance } from './canvas-performance.ts'
export {
  type Appearance,
  computeThemeTokens,
  DEFAULT_ACCENT,
  DEFAULT_BACKGROUND,
  DEFAULT_EDGE_COLOR,
  isHexColor,
  normalizeAppearance,
  type Theme,
} from './theme-tokens.ts'
