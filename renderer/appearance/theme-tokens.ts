/** What the user chose; always normalised. */
export type Appearance = { theme: Theme; backgroundColor: string; primaryColor: string }
export type Theme = (typeof themes)[number]

/**
 * Theme is derived from this list and normalizeAppearance searches it, so a new entry extends both
 * the type and what is accepted.
 */
const themes = ['system', 'light', 'dark', 'custom'] as const
export const DEFAULT_BACKGROUND = '#07080b'
export const DEFAULT_ACCENT = '#8b5cf6'
export const DEFAULT_EDGE_COLOR = '#4c9dff'

/**
 * Takes stored or foreign values of any type. Each field falls back by itself, so one bad colour
 * leaves the others standing; an omitted argument yields all defaults.
 */
export function normalizeAppearance(ui: { [key in keyof Appearance]?: unknown } = {}): Appearance {
  return {
    theme: themes.find(theme => theme === ui.theme) ?? 'system',
    backgroundColor: isHexColor(ui.backgroundColor) ? ui.backgroundColor.toLowerCase() : DEFAULT_BACKGROUND,
    primaryColor: isHexColor(ui.primaryColor) ? ui.primaryColor.toLowerCase() : DEFAULT_ACCENT,
  }
}

/**
 * Exactly six digits after the hash: '#fff' fails, because channels() cuts at fixed positions.
 */
export const isHexColor = (value: unknown): value is string =>
  typeof value === 'string' && /^#[\da-f]{6}$/i.test(value)

/** The style variables that every view paints with, made from a background and an accent. */
export function computeThemeTokens(
  { theme, backgroundColor, primaryColor }: Appearance,
  systemDark: boolean,
) {
  const dark = theme === 'dark' || (theme === 'system' && systemDark)
  const base = theme === 'custom' ? backgroundColor : dark ? DEFAULT_BACKGROUND : '#f7f7f7'
  // Measured from the base, not taken from the theme's name, so a custom background of '#ffffff'
  // gets dark inks and the 'light' scheme.
  const light = isLight(base)
  const neutral = light && theme !== 'custom'
  const areas = neutral ? neutralLight : surfaces(base, light)
  // Accent and inks are held against these three only; abyss equals canvas in derived palettes,
  // and overlay is not tested.
  const grounds = [areas['--color-canvas'], areas['--color-surface'], areas['--color-elevate']]
  // This near-white accent becomes near-black on light grounds; seenOn would stop at the first
  // grey with enough contrast. The match is exact, so it relies on the lower case that
  // normalizeAppearance gives.
  const white = light && primaryColor === '#f2f2f2' ? (neutral ? '#262626' : '#25252c') : primaryColor
  const accent = seenOn(grounds, white, light, FRAME_CONTRAST)
  const inks = Object.entries(light ? inkOnLight : inkOnDark).map(
    ([name, ink]) => [name, seenOn(grounds, ink, light, TEXT_CONTRAST)] as const,
  )
  // Later spreads win: in the neutral light theme neutralLight replaces every surface, ink and
  // line, and only the accents stay computed.
  return {
    scheme: light ? ('light' as const) : ('dark' as const),
    tokens: {
      ...surfaces(base, light),
      ...Object.fromEntries(inks),
      ...lines(light, base === DEFAULT_BACKGROUND),
      ...accents(accent),
      ...(neutral && neutralLight),
    } as Record<`--color-${string}`, string>,
  }
}

function surfaces(base: string, light: boolean) {
  const all = { '--color-abyss': base, '--color-canvas': base }
  // A custom background of this very colour gets the hand-set steps too.
  if (base === DEFAULT_BACKGROUND) {
    return {
      ...all,
      '--color-surface': '#0f1116',
      '--color-elevate': '#151821',
      '--color-overlay': '#1d2030',
    }
  }
  // On dark bases each step is lighter: '#000000' gives '#0f0f0f', '#1a1a1a', '#212121'. On light
  // ones elevate goes darker instead: '#ffffff' has no room above, and gives '#f6f6f6'.
  return {
    ...all,
    '--color-surface': mix(base, 255, light ? 0.64 : 0.06),
    '--color-elevate': light ? mix(base, 0, 0.035) : mix(base, 255, 0.1),
    '--color-overlay': mix(base, 255, light ? 0.9 : 0.13),
  }
}

const inkOnLight = {
  '--color-ink': '#18181d',
  '--color-body': '#34343c',
  '--color-muted': '#5b5b66',
  '--color-faint': '#696975',
}

const inkOnDark = {
  '--color-ink': '#f7f7f7',
  '--color-body': '#d4d4d4',
  '--color-muted': '#a9a9ae',
  '--color-faint': '#94949b',
}

function lines(light: boolean, defaultDark: boolean) {
  const line = (alpha: number) => `rgb(${light ? '24 24 29' : '255 255 255'} / ${alpha})`
  return {
    '--color-line': line(defaultDark ? 0.08 : 0.12),
    '--color-line-strong': line(defaultDark ? 0.15 : 0.22),
    '--color-hover': line(0.06),
    '--color-soft': line(0.035),
    '--color-grid': line(light ? 0.16 : 0.1),
  }
}

function accents(accent: string) {
  const ink = isLight(accent) ? '#151515' : '#ffffff'
  // Compares the accent after seenOn, so a default that had to be shifted loses the gradient. Its
  // luminance is about 0.198, just over isLight's limit: accent-ink is '#151515' while accent-on
  // stays white.
  const standard = accent === DEFAULT_ACCENT
  return {
    '--color-accent': accent,
    '--color-brass': accent,
    '--color-brass-strong': accent,
    '--color-accent-ink': ink,
    '--color-accent-on': standard ? '#ffffff' : ink,
    '--color-accent-gradient': standard ? 'linear-gradient(135deg, #8b5cf6, #d946ef 60%, #ec4899)' : accent,
    '--color-edge': DEFAULT_EDGE_COLOR,
    '--color-brass-soft': `color-mix(in srgb, ${accent} 12%, transparent)`,
  }
}

/** The light theme is drawn by hand, not derived. */
const neutralLight = {
  '--color-abyss': '#f7f7f7',
  '--color-canvas': '#f5f5f5',
  '--color-surface': '#ffffff',
  '--color-elevate': '#f2f2f2',
  '--color-overlay': '#ffffff',
  '--color-ink': '#141414',
  '--color-body': '#262626',
  '--color-muted': 'rgba(0, 0, 0, .62)',
  '--color-faint': '#6e6e6e',
  '--color-line': '#e3e3e3',
  '--color-line-strong': '#c4c4c4',
  '--color-hover': 'rgba(0, 0, 0, .05)',
  '--color-soft': 'rgba(0, 0, 0, .03)',
  '--color-grid': '#dedede',
}

/**
 * '#8b5cf6' gives [139, 92, 246]. Any other notation, such as rgba(), gives NaN.
 */
const channels = (color: string) => [1, 3, 5].map(start => parseInt(color.slice(start, start + 2), 16))

/** What WCAG asks of text, and of the frames and marks that tell a state. */
const TEXT_CONTRAST = 4.5
const FRAME_CONTRAST = 3

/** The colour, darkened on light grounds or lightened on dark ones for as long as it is hard to see on any of them. */
function seenOn(grounds: string[], color: string, light: boolean, contrast: number) {
  const isSeen = (shade: string) => grounds.every(ground => contrastOf(shade, ground) >= contrast)
  let shade = color
  // Each step mixes from the original colour, 5% further each time, so rounding doesn't add up.
  // Step 20 is pure black or white, which is returned without another check.
  for (let step = 1; step <= 20 && !isSeen(shade); step++) shade = mix(color, light ? 0 : 255, step / 20)
  return shade
}

/** From 1 to 21, as WCAG has it. */
export function contrastOf(one: string, other: string) {
  const [dim, bright] = [luminance(one), luminance(other)].sort((a, b) => a - b)
  // Black against white gives 1.05 / 0.05 = 21; the added 0.05 also keeps black from dividing by
  // zero.
  return (bright! + 0.05) / (dim! + 0.05)
}

/** Above 0.179 black text reads better than white. */
const isLight = (color: string) => luminance(color) > 0.179

/** The relative luminance of WCAG. */
function luminance(color: string) {
  const [red, green, blue] = channels(color).map(channel => {
    const value = channel / 255
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
}

function mix(color: string, target: number, amount: number) {
  const mixed = channels(color).map(channel => Math.round(channel + (target - channel) * amount))
  // Without the padding a channel of 7 would give one digit, and channels() would misread the
  // colour.
  return `#${mixed.map(channel => channel.toString(16).padStart(2, '0')).join('')}`
}
