/*
 * Checks the colour tokens computed from appearance settings. One table pins the scheme and exact
 * colours for given themes, another demands minimum contrast where the chosen accent or background
 * makes that hard, and the last test covers the system's light and dark preference.
 */
import { expect, test } from 'vitest'
import { computeThemeTokens, contrastOf, normalizeAppearance } from './theme-tokens.ts'

/**
 * Raw settings are normalized first, as setAppearance does too. The system counts as dark unless a
 * test says otherwise.
 */
const tokensOf = (ui: Record<string, unknown>, systemDark = true) =>
  computeThemeTokens(normalizeAppearance(ui), systemDark)

// The near-white accent #F2F2F2 comes out as the dark #262626 on a light canvas. An unknown theme
// falls back to the system, which is dark here.
test.each([
  [
    'dark',
    { theme: 'dark' },
    'dark',
    { surface: '#0f1116', line: 'rgb(255 255 255 / 0.08)', 'accent-on': '#ffffff' },
  ],
  [
    'light',
    { theme: 'light', primaryColor: '#F2F2F2' },
    'light',
    { canvas: '#f5f5f5', ink: '#141414', accent: '#262626' },
  ],
  [
    'a white background',
    { theme: 'custom', backgroundColor: '#FFFFFF', primaryColor: '#f2f2f2' },
    'light',
    { canvas: '#ffffff', elevate: '#f6f6f6', ink: '#18181d', accent: '#25252c' },
  ],
  [
    'a navy background',
    { theme: 'custom', backgroundColor: '#101c3a', primaryColor: '#204080' },
    'dark',
    { surface: '#1e2a46', elevate: '#28334e', overlay: '#2f3a54' },
  ],
  ['nonsense, as the system', { theme: 'loud', backgroundColor: 'red' }, 'dark', { canvas: '#07080b' }],
])('%s', (_name, ui, scheme, expected) => {
  const theme = tokensOf(ui)
  expect(theme.scheme).toBe(scheme)
  // Compares just the tokens that the row names; the others may change without failing it.
  for (const [name, value] of Object.entries(expected)) expect(theme.tokens[`--color-${name}`]).toBe(value)
})

// These rows fix no colours, only limits, so the way a colour is adjusted may change as long as it
// stays readable.
test.each([
  ['a pale accent in the light', { theme: 'light', primaryColor: '#d7f7ff' }],
  ['a dark accent in the dark', { theme: 'dark', primaryColor: '#101030' }],
  ['a grey background', { theme: 'custom', backgroundColor: '#808080' }],
  ['a darker grey', { theme: 'custom', backgroundColor: '#686868', primaryColor: '#808080' }],
])('%s leaves frames and small texts in sight', (_name, ui) => {
  const { tokens } = tokensOf(ui)
  const grounds = [tokens['--color-canvas']!, tokens['--color-surface']!]
  // The worse of the two grounds decides, so a colour that reads well on the canvas alone isn't
  // enough.
  const least = (color: string) => Math.min(...grounds.map(ground => contrastOf(color, ground)))
  // The accent needs a ratio of 3, as for frames, and the faint colour 4.5, as for small text.
  expect(least(tokens['--color-accent']!)).toBeGreaterThanOrEqual(3)
  expect(least(tokens['--color-faint']!)).toBeGreaterThanOrEqual(4.5)
})

test('the system theme follows the system', () => {
  // Both calls pass the same empty settings, so the scheme can only come from the system flag.
  expect(tokensOf({}, false).scheme).toBe('light')
  expect(tokensOf({}, true).scheme).toBe('dark')
})
