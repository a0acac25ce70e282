import { z } from 'zod'
import { degrees, wrapDegrees } from '#director-document/math/rotations'
import { normalize, subtract, vector } from '#director-document/math/vectors'
import type { DirectorScene } from './scene.ts'
import { colorSchema, shareSchema } from './values.ts'

export const directorAspectRatios = ['21:9', '16:9', '4:3', '1:1', '3:4', '9:16'] as const
export const aspectRatioSchema = z.enum(directorAspectRatios)
export type AspectRatio = (typeof directorAspectRatios)[number]

/** Width divided by height. */
export function aspectOf(ratio: AspectRatio) {
  const [width, height] = ratio.split(':').map(Number)
  return width! / height!
}

export const stageSettingsSchema = z
  .strictObject({
    gridVisible: z.boolean(),
    skyVisible: z.boolean(),
    groundVisible: z.boolean(),
    labelsVisible: z.boolean(),
    snapToGrid: z.boolean(),
    groundColor: colorSchema,
    backgroundColor: colorSchema,
    groundHeight: z.number().min(-100).max(100),
    groundOpacity: shareSchema,
    panoramaRotation: z.number().min(-360).max(360),
  })
  .partial()

/** `panoramaUrl` is an address of this run of the app, and never stored. */
export type StageSettings = z.infer<typeof stageSettingsSchema> & { panoramaUrl?: string }

/** Angles in degrees, from the sun's target to the sun: azimuth 0 is +Z, 90 is +X. */
export const stageLightingSchema = z.strictObject({
  globalEnabled: z.boolean(),
  globalIntensity: z.number().min(0).max(100),
  sunEnabled: z.boolean(),
  azimuth: z.number().min(0).max(360),
  elevation: z.number().min(-90).max(90),
  color: colorSchema,
  intensity: z.number().min(0).max(100),
})
export type StageLighting = z.infer<typeof stageLightingSchema>

/** How a stage is shown. It is kept in the node's data, beside the document. */
export type StageRecord = {
  lighting?: Partial<StageLighting>
  sceneSettings?: StageSettings
  aspectRatio?: AspectRatio
  /** `url` is a project path. */
  panorama?: { url: string; mimeType: string }
}
export const stageFields = ['lighting', 'sceneSettings', 'aspectRatio', 'panorama'] as const

const DARK = '#121214'
export const DEFAULT_GROUND_HEIGHT = -0.015

export const defaultStageSettings: Readonly<StageSettings> = {
  gridVisible: true,
  skyVisible: false,
  groundVisible: true,
  groundColor: DARK,
  labelsVisible: true,
}

export function stageBackgroundColor({ sceneConfig }: DirectorScene, { backgroundColor }: StageSettings) {
  const { background } = sceneConfig.scene
  return backgroundColor || (background.toLowerCase() === '#202024' ? DARK : background)
}

export const stageGroundColor = ({ groundColor }: StageSettings) =>
  !groundColor || groundColor.toLowerCase() === '#11131b' ? DARK : groundColor

/** Whether the stage's lighting shows in place of this light: all that have no place, and the first sun. */
export const isStageLight = ({ sceneConfig: { lights } }: DirectorScene, index: number) =>
  ['ambient', 'hemisphere'].includes(lights[index]?.type ?? '') ||
  lights.findIndex(({ type }) => type === 'directional') === index

export function stageLightingFromScene({ sceneConfig: { lights } }: DirectorScene): StageLighting {
  const global = lights.find(({ type }) => type === 'ambient' || type === 'hemisphere')
  const sun = lights.find(({ type }) => type === 'directional')
  const { x, y, z } = normalize(subtract(sun?.position ?? vector(0, 1, 0), sun?.target ?? vector()))
  return {
    globalEnabled: Boolean(global),
    globalIntensity: global?.intensity ?? 0.8,
    sunEnabled: Boolean(sun?.intensity),
    azimuth: wrapDegrees(degrees(Math.atan2(x, z))),
    elevation: degrees(Math.asin(y)),
    color: sun?.color ?? '#ffffff',
    intensity: sun?.intensity ?? 2,
  }
}
