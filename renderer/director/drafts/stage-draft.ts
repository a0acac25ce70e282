/*
 * Keeps a draft of the stage's look and offers tools to read and edit it. Each effective edit puts
 * a new object in `owner.state` and raises its revision, while `start` keeps the first state for
 * comparison or return.
 */
import { z } from 'zod'
import { sameJson } from '#contracts/json'
import { lightingPresets } from '#director-document/library/looks'
import {
  aspectRatioSchema,
  directorAspectRatios,
  stageLightingSchema,
  stageSettingsSchema,
  type AspectRatio,
  type StageLighting,
  type StageSettings,
} from '#director-document/schema/stage'
import { draftTool, noArguments } from './draft-tool.ts'

/** Without the panorama's address. */
export type StageState = { lighting: StageLighting; settings: StageSettings; aspectRatio: AspectRatio }
export type StageDraft = ReturnType<typeof createStageDraft>

const stageEditSchema = z
  .strictObject({
    lightingPreset: z.enum(lightingPresets.map(({ name }) => name)),
    lighting: stageLightingSchema.partial(),
    settings: stageSettingsSchema.omit({ snapToGrid: true }),
    aspectRatio: aspectRatioSchema,
  })
  .partial()

/** A private copy of light, surroundings and frame shape. */
export function createStageDraft(stage: StageState, editable: boolean) {
  const start = { stage, revision: 0 }
  const owner = { state: start }
  // Compares with the stage at the start, so an edit that is later undone by another gives false,
  // although the revision has gone up twice.
  const changed = () => !sameJson(owner.state.stage, stage)
  const view = () => ({
    ...owner.state.stage,
    presets: lightingPresets.map(({ name, settings }) => ({ name, settings })),
    aspectRatios: directorAspectRatios,
  })

  const editStage = draftTool(
    'editStage',
    stageEditSchema,
    ({ lightingPreset, lighting, settings, aspectRatio }) => {
      const { stage: before, revision } = owner.state
      const preset = lightingPresets.find(({ name }) => name === lightingPreset)
      // Later spreads win. A preset switches both lights on, yet explicit `lighting` fields can
      // still override it. A background colour hides the sky, even if the same request sets
      // `skyVisible` to true, since the sky would otherwise cover the colour.
      const edited = {
        lighting: {
          ...before.lighting,
          ...(preset && { ...preset.settings, globalEnabled: true, sunEnabled: true }),
          ...lighting,
        },
        settings: {
          ...before.settings,
          ...settings,
          ...(settings?.backgroundColor && { skyVisible: false }),
        },
        aspectRatio: aspectRatio ?? before.aspectRatio,
      }
      // An edit without effect keeps the revision.
      if (!sameJson(edited, before)) owner.state = { stage: edited, revision: revision + 1 }
      return { changed: changed(), ...view() }
    },
  )

  // Tools and callers share this one `owner`, so `state` must be read from it afresh after an
  // edit.
  return Object.assign(owner, {
    start,
    changed,
    tools: [draftTool('readStage', noArguments, view), ...(editable ? [editStage] : [])],
  })
}
