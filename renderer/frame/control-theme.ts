import { computed, watch } from 'vue'
import { uiSettings } from '#renderer/app-settings'

/** Puts the style below on the page's root element, so that every view and every popup has it. */
export function followControlTheme() {
  const root = document.documentElement.style
  const apply = (style: Record<string, string>) => {
    for (const [name, value] of Object.entries(style)) root.setProperty(name, value)
  }
  watch(controlThemeStyle, apply, { immediate: true })
}

/** Colours of the widget kit, corners and font size, as the settings have them. */
const controlThemeStyle = computed(() => {
  const { radius, fontScale } = uiSettings.value
  return {
    ...shades('primary', 'var(--color-ink)'),
    ...shades('danger', 'var(--color-danger)'),
    ...shades('error', 'var(--color-danger)'),
    ...shades('warning', 'var(--color-warning)'),
    ...shades('success', 'var(--color-success)'),
    ...shades('info', 'var(--color-muted)'),
    '--canvas-accent-ink': 'var(--color-canvas)',
    '--el-border-radius-base': `${radius}px`,
    '--canvas-card-radius': `${Math.max(10, radius)}px`,
    '--canvas-font-scale': String(fontScale / 100),
    'font-size': `${fontScale}%`,
  }
})

/** The widget kit wants each colour in six shades: five towards the surface, one towards the ink. */
function shades(name: string, color: string) {
  const variable = `--el-color-${name}`
  const mix = (share: number, other: string) =>
    `color-mix(in srgb, ${color} ${share}%, var(--color-${other}))`
  return {
    [variable]: color,
    [`${variable}-light-3`]: mix(72, 'surface'),
    [`${variable}-light-5`]: mix(52, 'surface'),
    [`${variable}-light-7`]: mix(32, 'surface'),
    [`${variable}-light-8`]: mix(22, 'surface'),
    [`${variable}-light-9`]: mix(13, 'surface'),
    [`${variable}-dark-2`]: mix(82, 'ink'),
  }
}
