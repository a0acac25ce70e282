/*
 * Turns the raw settings record into typed views, one reader for each section. A reader takes its
 * section as a record, checks each value it knows and puts a default where the value is unusable,
 * so callers get complete objects. The readers leave the stored record as it is; corrections exist
 * only in what they return.
 */
import { normalizeLanguage, type LanguageCode } from '#contracts/i18n/languages'
import { recordOf, type JsonRecord } from '#contracts/json'
import {
  normalizeCanvasPerformance,
  DEFAULT_ACCENT,
  DEFAULT_BACKGROUND,
  DEFAULT_EDGE_COLOR,
  isHexColor,
  normalizeAppearance,
  type Appearance,
} from '#renderer/appearance'
import { effectiveShortcuts } from '#renderer/shortcuts'

/**
 * The settings of the page, as stored. Sections may be missing, old or damaged, so read them through the views
 * below. Keys that the page doesn't know are kept.
 */
export type AppSettings = JsonRecord

export type UiSettings = Appearance & {
  language: LanguageCode | 'system'
  /** Percent */
  fontScale: number
  /** Pixels */
  radius: number
  /**
   * On unless exactly false is stored.
   */
  startupAnimation: boolean
}

/**
 * Stands in for single values as well as for a whole missing section.
 */
export const uiDefaults: UiSettings = {
  theme: 'system',
  backgroundColor: DEFAULT_BACKGROUND,
  language: 'system',
  primaryColor: DEFAULT_ACCENT,
  fontScale: 100,
  radius: 16,
  startupAnimation: true,
}

const section = (settings: AppSettings, name: string) => {
  const value = settings[name]
  return recordOf(value)
}

/**
 * Limits apply before defaults: a font scale of 200 becomes 125, and only a value that is no
 * finite number becomes 100. A radius of 0 is kept, since `??` replaces nothing but a missing
 * result.
 */
export function readUi(settings: AppSettings): UiSettings {
  const ui = section(settings, 'ui')
  // Corners of 8 were the default of an older look.
  const radius = ui.radius === 8 && ui.visualVersion !== 2 ? uiDefaults.radius : ui.radius
  return {
    ...normalizeAppearance(ui),
    language: readLanguage(ui.language),
    fontScale: within(85, 125, ui.fontScale) ?? uiDefaults.fontScale,
    radius: within(0, 16, radius) ?? uiDefaults.radius,
    startupAnimation: ui.startupAnimation !== false,
  }
}

/** A choice that the interface doesn't speak is better served by English than by the default. */
function readLanguage(stored: unknown) {
  // Has to come first, since 'system' is no language code and could otherwise end as 'en' below.
  if (stored === 'system') return stored
  return normalizeLanguage(stored) ?? (stored && typeof stored === 'string' ? 'en' : uiDefaults.language)
}

/**
 * NaN would pass through min and max unchanged, so it is refused here. Undefined leaves the choice
 * of a default to the caller.
 */
const within = (least: number, most: number, value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(Math.max(value, least), most) : undefined

/**
 * Derived from the reader, so a setting added there appears here by itself.
 */
export type GeneralSettings = ReturnType<typeof readGeneral>

export function readGeneral(settings: AppSettings) {
  const general = section(settings, 'general')
  // Anything but 'none' or 'custom' reads as 'theme'. The custom colour is read whatever the mode.
  const mode = general.canvasEdgeColorMode
  return {
    canvasEdgeAnimationEnabled: general.canvasEdgeAnimationEnabled !== false,
    canvasPerformance: normalizeCanvasPerformance(general.canvasPerformance),
    canvasEdgeColorMode: mode === 'none' || mode === 'custom' ? mode : ('theme' as const),
    canvasEdgeColor: isHexColor(general.canvasEdgeColor) ? general.canvasEdgeColor : DEFAULT_EDGE_COLOR,
    canvasShortcuts: effectiveShortcuts(general.canvasShortcuts),
  }
}

/**
 * Off unless exactly true is stored, the reverse of the memory setting below.
 */
export const readMcp = (settings: AppSettings) => ({ enabled: section(settings, 'mcp').enabled === true })

export const readPersonalization = (settings: AppSettings) => ({
  memoryEnabled: section(settings, 'personalization').memoryEnabled !== false,
})

export function readNodeTypes(settings: AppSettings) {
  const { disabledNodeTypes } = section(settings, 'nodes')
  const names = Array.isArray(disabledNodeTypes) ? disabledNodeTypes : []
  // Entries that aren't strings are dropped, but names of unknown node types stay.
  return { disabledNodeTypes: names.filter((name): name is string => typeof name === 'string') }
}
