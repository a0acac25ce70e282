/*
 * Decides whether a text record becomes a mesh, an SDF or a texture label. Where the context lets
 * text be awaited, the wanted mode is tried and the texture label stands in when it fails;
 * otherwise the texture label is built at once. The preload and the SDF labels share one module
 * promise, so the SDF code is not imported again once it has loaded.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, recordOf, recordsOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { DeployContext, RecordBuilder } from '#renderer/scene-engine/deploy/deploy-context'
import { idOf } from '#renderer/scene-engine/document/identities'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'
import { normalizeTextLabelOptions } from './label-options.ts'
import { createMeshText } from './mesh-label.ts'
import { createTextureLabel } from './texture-label.ts'

let sdfModule: Promise<typeof import('./sdf-label.ts')> | undefined

/** The SDF renderer comes in with the first label that needs it. After a failure, the next one tries again. */
const loadSdfModule = () =>
  (sdfModule ??= import('./sdf-label.ts').catch(error => {
    sdfModule = undefined
    // Rethrown so that the callers waiting now reach their own catch. Swallowing it would give
    // them undefined to destructure.
    throw error
  }))

/**
 * Gives a promise when awaitTextDeploy is set and the label itself otherwise, so callers must
 * handle both.
 */
export const deployText: RecordBuilder = (record, parent, context) =>
  context.awaitTextDeploy ? createTextAsync(parent, record, context) : createText(parent, record)

/** Where nothing can be waited for, every label is drawn on a texture. */
function createText(parent: Object3D | null, record: ObjectRecord | null) {
  if (!parent || !record) return null
  const { mode } = normalizeTextLabelOptions(record)
  if (mode !== 'texture')
    sceneLogger.warn(
      `[Halvix] createText sync subset: mode=${mode} degraded to texture; use createTextAsync for full deploy`,
    )
  return createTextureLabel(parent, record)
}

async function createTextAsync(
  parent: Object3D | null,
  record: ObjectRecord | null,
  context?: Partial<DeployContext>,
) {
  if (!parent || !record) return null
  const { mode } = normalizeTextLabelOptions(record)
  if (mode === 'mesh') return meshOrTexture(parent, record)
  if (mode === 'sdf')
    try {
      const { createSdfText } = await loadSdfModule()
      // Without this await, a rejection from createSdfText would escape the try and the texture
      // fallback would never run. A null is passed on as it is: the scope is gone and needs no
      // label.
      return await createSdfText(parent, record, context)
    } catch (error) {
      sceneLogger.warn(
        '[Halvix] text mode=sdf unavailable, falling back to texture:',
        (error as Error).message,
      )
    }
  // Reached by mode texture and by an SDF label that failed.
  return createTextureLabel(parent, record)
}

/** Begins to fetch what the labels of a scene will need. */
export async function preloadTextFonts(sceneConfig: unknown, records: unknown) {
  const { textFont } = recordOf(sceneConfig)
  // An empty mode counts as well, because normalizeTextLabelOptions turns it into sdf.
  const isSdf = (record: ObjectRecord) =>
    kindOf(record) === 'text' && ['', 'sdf'].includes(kindKey(record.mode))
  // With no characters to prepare and no SDF label in the scene, the SDF module isn't imported at
  // all.
  if (!trimmed(recordOf(textFont).preloadCharacters) && !recordsOf(records).some(isSdf)) return
  try {
    const { preloadSceneTextFonts } = await loadSdfModule()
    preloadSceneTextFonts(sceneConfig, recordsOf(records).filter(isSdf))
  } catch (error) {
    sceneLogger.warn('[Halvix] text font preload skipped:', (error as Error).message)
  }
}

/**
 * createMeshText can give null or throw, and both lead on to the texture label. If that throws
 * too, the error is logged and the result is null, whereas createTextAsync lets an error from its
 * own texture label through.
 */
async function meshOrTexture(parent: Object3D, record: ObjectRecord) {
  try {
    const label = await createMeshText(parent, record)
    if (label) return label
  } catch (error) {
    sceneLogger.warn('[Halvix] text mode=mesh failed:', (error as Error).message)
  }
  const name = trimmed(record.name) || idOf(record) || 'text'
  sceneLogger.warn('[Halvix] text mode=mesh unavailable, falling back to texture:', name)
  try {
    return createTextureLabel(parent, record)
  } catch (error) {
    sceneLogger.warn('[Halvix] text mode=mesh texture fallback failed:', (error as Error).message)
    return null
  }
}
