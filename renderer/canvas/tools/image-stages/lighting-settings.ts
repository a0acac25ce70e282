/*
 * Defines the lighting settings of a node, reads them from stored data, and changes them by preset
 * or by single light. Settings are flat, with separate fields for key and rim; one table maps
 * these to the common `Light` shape, for reading in `lightOf` and for writing in `lightChanges`.
 * Changes then go through `withLighting`, which also decides whether the chosen preset still
 * applies.
 */
import { z } from 'zod'
import { recordOf } from '#contracts/json'
import { storedField, storedOutput, type Direction } from './directions.ts'

export type LightKind = 'key' | 'rim'
/**
 * The same shape for both kinds, so that code handling a light needn't know which fields it came
 * from.
 */
export type Light = Direction & { brightness: number; color: string }

/** Kept by the node, as `lighting`. */
export type ImageLightingSettings = z.output<typeof schema>

/**
 * The settings may lack the rim fields. The id is what gets stored, so a stored id that isn't in
 * the list is read back as no preset.
 */
export type RelightPreset = { id: string; label: string; prompt: string; settings: ReturnType<typeof lights> }

type LightRow = [azimuth: number, elevation: number, brightness: number, color: string]

/** Without a rim light, what it was set to stays. */
const lights = ([azimuth, elevation, brightness, lightColor]: LightRow, rim?: LightRow) => ({
  azimuth,
  elevation,
  brightness,
  lightColor,
  rimLight: rim !== undefined,
  ...(rim && { rimAzimuth: rim[0], rimElevation: rim[1], rimBrightness: rim[2], rimColor: rim[3] }),
})

/**
 * Values must be ones that parsing leaves unchanged, as `withLighting` compares them exactly: an
 * azimuth of 180 would come back from storage as −180 and no longer match. Colours are compared
 * letter by letter too, including their case.
 */
export const relightPresets: readonly RelightPreset[] = [
  {
    id: 'film',
    label: '柔曝胶片',
    settings: lights([0, 25, 85, '#fff3dd']),
    prompt:
      'airy high-key exposure with gently faded highlights, broad soft illumination and a subtle analogue-film finish',
  },
  {
    id: 'blue',
    label: '冰蓝背光',
    settings: lights([0, 20, 25, '#ffffff'], [-180, 20, 70, '#72a7ff']),
    prompt:
      'a cool blue backlight separating the silhouette from the scene, restrained frontal fill and a luminous atmospheric edge',
  },
  {
    id: 'portrait',
    label: '经典肖像',
    settings: lights([-45, 35, 50, '#ffffff']),
    prompt:
      'a sculpted portrait key light from the upper side, a small triangular highlight on the shadowed cheek and rich painterly tonal depth',
  },
  {
    id: 'neon',
    label: '霓虹夜色',
    settings: lights([90, 10, 55, '#52e5ec'], [-135, 15, 65, '#ff67ca']),
    prompt:
      'contrasting cyan and pink light spilling across existing surfaces, vivid nocturnal color separation and a futuristic urban mood',
  },
  {
    id: 'sunset',
    label: '暮色暖调',
    settings: lights([-120, 10, 65, '#ffad69'], [150, 10, 50, '#ffc078']),
    prompt:
      'low amber sunset illumination, elongated soft shadows and warm nostalgic color with a dreamy dusk atmosphere',
  },
  {
    id: 'noir',
    label: '暗影悬疑',
    settings: lights([-90, 30, 15, '#ffffff']),
    prompt:
      'restrained low-key illumination, dense shadow areas and selective highlights for a tense monochromatic cinematic mood',
  },
  {
    id: 'golden',
    label: '金色柔光',
    settings: lights([-45, 15, 65, '#ffd28a']),
    prompt:
      'gentle late-afternoon golden light, smooth luminous skin highlights and delicate warm reflections with natural shadow detail',
  },
  {
    id: 'steel',
    label: '冷灰银幕',
    settings: lights([45, 25, 40, '#b7c9db']),
    prompt:
      'muted steel-blue and slate-grey cinematic lighting, controlled saturation, crisp tonal separation and subtle cool shadows',
  },
]

/**
 * Takes anything, so that it also serves as the check of a stored `preset`; an unknown id gives
 * undefined.
 */
export const relightPresetById = (id: unknown) => relightPresets.find(preset => preset.id === id)

const { azimuth, between, color, flag, text } = storedField
/**
 * Each field falls back by itself, so one bad value doesn't cost the others. A stored elevation of
 * 120 becomes 90 and an azimuth of 270 becomes −90, while a brightness of '80', being a string,
 * becomes 50.
 */
const schema = z.object({
  azimuth: azimuth(0),
  elevation: between(-90, 90, 0),
  brightness: between(0, 100, 50),
  lightColor: color,
  rimLight: flag,
  rimAzimuth: azimuth(-180),
  rimElevation: between(-90, 90, 20),
  rimBrightness: between(0, 100, 50),
  rimColor: color,
  /** The one that the lights were set by, while they still are as it says. */
  preset: z.string().refine(relightPresetById).catch(''),
  /** The user's own words, `smartDesc`, go into the prompt. */
  smartMode: flag,
  smartDesc: text,
  ...storedOutput,
})

/**
 * Fields that the schema doesn't name are dropped, and missing ones get their usual values.
 */
export const parseLightingSettings = (value: unknown) => schema.parse(recordOf(value))

/** Which fields of the settings make each light. */
const lightFields = {
  key: { azimuth: 'azimuth', elevation: 'elevation', brightness: 'brightness', color: 'lightColor' },
  rim: { azimuth: 'rimAzimuth', elevation: 'rimElevation', brightness: 'rimBrightness', color: 'rimColor' },
} as const

/**
 * Gives a new object; to change a light, pass the new values through `lightChanges` and
 * `withLighting`.
 */
export function lightOf(settings: ImageLightingSettings, kind: LightKind): Light {
  const { azimuth, elevation, brightness, color } = lightFields[kind]
  return {
    azimuth: settings[azimuth],
    elevation: settings[elevation],
    brightness: settings[brightness],
    color: settings[color],
  }
}

/** The fields that change one light. */
export const lightChanges = (kind: LightKind, light: Partial<Light>): Partial<ImageLightingSettings> =>
  Object.fromEntries(
    Object.entries(light).map(([name, value]) => [lightFields[kind][name as keyof Light], value]),
  )

/** A preset's words stay in the prompt only while the lights are as it sets them. */
export function withLighting(settings: ImageLightingSettings, changes: Partial<ImageLightingSettings>) {
  // Order matters: a newly chosen preset overrides the old settings, and explicit changes override
  // the preset.
  const next = { ...settings, ...relightPresetById(changes.preset)?.settings, ...changes }
  // After 'film', a change of brightness from 85 to 60 no longer matches and clears the preset.
  // Changing `rimColor` keeps it, since 'film' sets no rim fields except `rimLight`. Without a
  // preset the list is empty and `next` passes as it is.
  const wanted = Object.entries(relightPresetById(next.preset)?.settings ?? {})
  return wanted.every(([field, value]) => next[field as keyof typeof next] === value)
    ? next
    : { ...next, preset: '' }
}
