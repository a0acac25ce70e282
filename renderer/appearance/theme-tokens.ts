/** What the user chose; always normalised. */
export type Appearance = { theme: Theme; backgroundColor: string; primaryColor: string }
export type Theme = (typeof themes)[number]

const themes = ['system', 'light', 'dark', 'custom'] as const
export const DEFAULT_BACKGROUND = '#07080b'
export const DEFAULT_ACCENT = '#8b5cf6'
export const DEFAULT_EDGE_COLOR = '#4c9dff'

export function normalizeAppearance(ui: { [key in keyof Appearance]?: unknown } = {}): Appearance {
  return {
    theme: themes.find(theme => theme === ui.theme) ?? 'system',
    backgroundColor: isHexColor(ui.backgroundColor) ? ui.backgroundColor.toLowerCase() : DEFAULT_BACKGROUND,
    primaryColor: isHexColor(ui.primaryColor) ? ui.primaryColor.toLowerCase() : DEFAULT_ACCENT,
  }
}

export const isHexColor = (value: unknown): value is string =>
  typeof value === 'string' && /^#[\da-f]{6}$/i.test(value)

/** The style variables that every view paints with, made from a background and an accent. */
export function computeThemeTokens(
  { theme, backgroundColor, primaryColor }: Appearance,
  systemDark: boolean,
) {
  const dark = theme === 'dark' || (theme === 'system' && systemDark)
  const base = theme === 'custom' ? backgroundColor : dark ? DEFAULT_BACKGROUND : '#f7f7f7'
  const light = isLight(base)
  const neutral = light && theme !== 'custom'
  const accent = light && primaryColor === '#f2f2f2' ? (neutral ? '#262626' : '#25252c') : primaryColor
  return {
    scheme: light ? ('light' as const) : ('dark' as const),
    tokens: {
      ...surfaces(base, light),
      ...(light ? inkOnLight : inkOnDark),
      ...lines(light, base === DEFAULT_BACKGROUND),
      ...accents(accent),
      ...(neutral && neutralLight),
    } as Record<`--color-${string}`, string>,
  }
}

function surfaces(base: string, light: boolean) {
  const all = { '--color-abyss': base, '--color-canvas': base }
  if (base === DEFAULT_BACKGROUND) {
    return {
      ...all,
      '--color-surface': '#0f1116',
      '--color-elevate': '#151821',
      '--color-overlay': '#1d2030',
    }
  }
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

const channels = (color: string) => [1, 3, 5].map(start => parseInt(color.slice(start, start + 2), 16))

/** By the relative luminance of WCAG; above 0.179 black text reads better than white. */
function isLight(color: string) {
  const [red, green, blue] = channels(color).map(channel => {
    const value = channel / 255
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue! > 0.179
}

function mix(color: string, target: number, amount: number) {
  const mixed = channels(color).map(channel => Math.round(channel + (target - channel) * amount))
  return `#${mixed.map(channel => channel.toString(16).padStart(2, '0')).join('')}`
}
