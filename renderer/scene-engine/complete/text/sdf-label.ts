// Loaded with the first label that needs it.
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { numeric, recordOf, trimmed, withoutUndefined } from '#renderer/scene-engine/basics/values'
import { addRecordObject, applyRecordPlacement } from '#renderer/scene-engine/builders/placement'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { objectDisposers } from '#renderer/scene-engine/scope/object-trees'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Object3D } from 'three'
import { preloadFont, Text } from 'troika-three-text'
import { wrapTextBillboard } from './billboard.ts'
import { normalizeTextLabelOptions, textAnchorToPercent } from './label-options.ts'
import { fontUrlOf, loadLabelFont, mustCover } from './sdf-fonts.ts'

// all labels share the texture that holds their letters, so a label mustn't free it
objectDisposers.push(object => {
  if (!(object instanceof Text)) return false
  object.dispose()
  object.clear()
  return true
})

/** Letters that stay sharp at any distance. Fails where the font or one of its characters can't be had. */
export async function createSdfText(
  parent: Object3D,
  record: ObjectRecord,
  context: Partial<DeployContext> = {},
) {
  const options = normalizeTextLabelOptions(record)
  const { sdf, content, billboard, name } = options
  // a label that is added later is told nothing of the scene's settings
  const sceneConfig = context.sceneConfig ?? completeContext(parent).compat.get()?.sceneConfig
  const font = await loadLabelFont(fontUrlOf(record, sceneConfig))
  mustCover(font, content)
  if (completeContext(parent).disposed) return null
  const text = trackDisposable(new Text())
  const { outlineWidth, outlineColor, outlineOpacity, fillOpacity, curveRadius } = sdf
  Object.assign(
    text,
    withoutUndefined({
      text: content,
      font: font.address,
      fontSize: options.fontSize,
      color: options.color,
      textAlign: options.align,
      letterSpacing: options.letterSpacing,
      maxWidth: options.maxWidth,
      lineHeight: options.lineHeight,
      ...textAnchorToPercent(options.anchor),
      outlineColor: trimmed(outlineColor) || undefined,
      ...numbersOf({ outlineWidth, outlineOpacity, fillOpacity, curveRadius }),
      gpuAccelerateSDF: sdf.gpuAccelerateSDF === false ? false : undefined,
    }),
  )
  text.name = name
  const outer = billboard
    ? trackDisposable(wrapTextBillboard(text, record, name))
    : applyRecordPlacement(text, record)
  const { view } = completeContext(parent)
  text.sync(() => view?.invalidate?.())
  addRecordObject(outer, { ...record, objType: 'text', mode: 'sdf' }, parent)
  return text
}

/** Fetches the fonts of the labels and prepares the characters that the scene names. */
export function preloadSceneTextFonts(sceneConfig: unknown, records: ObjectRecord[]) {
  const characters = trimmed(recordOf(recordOf(sceneConfig).textFont).preloadCharacters)
  const urls = new Set(records.map(record => fontUrlOf(record, sceneConfig)))
  if (characters) urls.add(fontUrlOf({}, sceneConfig))
  for (const url of urls)
    loadLabelFont(url).then(
      font => {
        const covered = [...characters].filter(font.covers).join('')
        if (covered) preloadFont({ font: font.address, characters: covered }, () => {})
      },
      () => {}, // the label that needs it says so
    )
}

const numbersOf = (fields: Record<string, unknown>) =>
  Object.fromEntries(
    Object.entries(fields).map(([key, value]) => [key, value == null ? undefined : numeric(value)]),
  )
