/*
 * Brings a loosely written panel record into one full shape, and reads sizes, dismissal and faded
 * colours. The flat fields such as `panelWidth` hold the values; the nested `geometry`, `material`
 * and `panel` are accessors onto them, so the two spellings can't drift apart. The smaller helpers
 * keep no state and leave their input unchanged.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import {
  clamp,
  finite,
  kindKey,
  numeric,
  recordOf,
  trimmed,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import { readPosition, readRotation, readScale } from '#renderer/scene-engine/basics/vectors'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'

export type PanelBoxType = 'box' | 'plane' | 'sprite'

/** A panel's record with every field in place. */
export type PanelRecord = ObjectRecord & {
  name: string
  type: string
  text: string
  panelBoxType: PanelBoxType
  color: string
  textStyle: JsonRecord
  panelWidth: number
  panelHeight: number
  panelDepth: number
  /**
   * Kept as the document gives it, unchecked, so whoever draws with it must cope with other things
   * than strings.
   */
  backColor: unknown
  opacity: number
  borderRadius: number
  panel: JsonRecord & { geometry: JsonRecord; material: JsonRecord }
}

/**
 * The last resort, after the record's flat field and its nested geometry or material.
 */
const INFO_PANEL_DEFAULTS = {
  text: 'TEST',
  type: 'text',
  panelBoxType: 'box',
  color: '#E80000',
  backColor: '#FFFFFF',
  panelWidth: 10,
  panelHeight: 10,
  panelDepth: 1,
  transparent: false,
  opacity: 0.85,
  font: '14px SimHei',
  textAlign: 'left',
  textVerticalAlign: 'top',
  textFace: 'single',
  contentScale: 1,
  panel: { position: { x: 0, y: -5, z: 0 } },
}

const BOX_TYPES = ['box', 'sprite', 'plane']
/**
 * These are the values a canvas accepts as `textBaseline`.
 */
const BASELINES = ['top', 'middle', 'bottom', 'alphabetic', 'hanging', 'ideographic']

/** Fills the record in place. */
export function normalizeInfoPanelRecord(record: ObjectRecord) {
  const panel = recordOf(record.panel)
  // The choice is between whole records, not field by field: with `panel.geometry` of `{ width: 3
  // }`, a height in `record.geometry` is not looked at.
  const geometry = recordOf(panel.geometry ?? record.geometry)
  const material = recordOf(panel.material ?? record.material)
  const defaults = INFO_PANEL_DEFAULTS
  const boxType = kindKey(record.panelBoxType || record.boxType)
  const baseline = kindKey(record.textVerticalAlign)
  const contentScale = numeric(record.contentScale ?? record.textureScale) ?? defaults.contentScale
  // Text fields fall back when empty, so a text of '' becomes 'TEST'. Numbers fall back only when
  // missing or unreadable, then opacity is held to 0..1 and the radius to 0..512.
  const filled = {
    objType: 'infoPanel',
    name: trimmed(record.name) || 'infoPanel',
    type: kindKey(record.type) || defaults.type,
    text: String(record.text || defaults.text),
    panelBoxType: BOX_TYPES.includes(boxType) ? boxType : defaults.panelBoxType,
    color: record.color || defaults.color,
    font: record.font || defaults.font,
    textStyle: recordOf(record.textStyle),
    textAlign: kindKey(record.textAlign) || defaults.textAlign,
    textVerticalAlign: BASELINES.includes(baseline) ? baseline : defaults.textVerticalAlign,
    textFace: kindKey(record.textFace) || defaults.textFace,
    contentScale,
    contentScaleX: numeric(record.contentScaleX) ?? contentScale,
    contentScaleY: numeric(record.contentScaleY) ?? contentScale,
    panelWidth: numeric(record.panelWidth ?? geometry.width) ?? defaults.panelWidth,
    panelHeight: numeric(record.panelHeight ?? geometry.height) ?? defaults.panelHeight,
    panelDepth: numeric(record.panelDepth ?? geometry.depth) ?? defaults.panelDepth,
    backColor: record.backColor ?? material.color ?? defaults.backColor,
    transparent: Boolean(record.transparent ?? material.transparent ?? defaults.transparent),
    opacity: clamp(numeric(record.opacity ?? material.opacity) ?? defaults.opacity, 0, 1),
    borderRadius: clamp(numeric(record.borderRadius) ?? 0, 0, 512),
  }
  // The settled type is written under both names, so `boxType` can't contradict `panelBoxType`
  // later.
  Object.assign(record, filled, { boxType: filled.panelBoxType })
  // only the panel's own placement counts; here it is found by whoever moves the object
  Object.assign(record, {
    position: readPosition(panel.position ?? defaults.panel.position),
    rotation: readRotation(panel.rotation),
    scale: readScale(panel.scale),
    geometry: mirror(record, { width: 'panelWidth', height: 'panelHeight', depth: 'panelDepth' }),
    material: Object.assign(
      mirror(record, { color: 'backColor', transparent: 'transparent', opacity: 'opacity' }),
      withoutUndefined({
        side: kindKey(material.side) || undefined,
        metalness: finite(material.metalness),
        roughness: finite(material.roughness),
      }),
    ),
  })
  // The new panel has just these five keys; whatever else the document's panel held is dropped. It
  // reads through two levels: after `record.panelWidth = 20`, `record.panel.geometry.width` is 20
  // too.
  record.panel = mirror(
    record,
    Object.fromEntries(['position', 'rotation', 'scale', 'geometry', 'material'].map(key => [key, key])),
  )
  return record as PanelRecord
}

/** Says the same as fields of the record, under names of its own, whichever of the two is changed. */
function mirror(record: ObjectRecord, names: Record<string, string>): JsonRecord {
  // The accessors look the field up at each use instead of keeping a value. They are enumerable so
  // that copying or listing the object includes them.
  const fields = Object.entries(names).map(([name, key]) => [
    name,
    { enumerable: true, get: () => record[key], set: (value: unknown) => void (record[key] = value) },
  ])
  return Object.defineProperties({}, Object.fromEntries(fields))
}

/**
 * Without texture sizes of its own, a panel's scene size is taken as pixels, then raised to the
 * minimum: the default 10 by 10 gives 100 by 60. There is no upper limit here.
 */
export function textureSizeOf({ textureWidth, textureHeight, panelWidth, panelHeight }: PanelRecord) {
  return {
    width: Math.max(100, Math.round(numeric(textureWidth) ?? panelWidth)),
    height: Math.max(60, Math.round(numeric(textureHeight) ?? panelHeight)),
  }
}

/** What hides a panel: a click, a double click or Escape. */
export function dismissTriggerOf(record: unknown) {
  const { fix, dismissTrigger } = recordOf(record)
  // A missing `fix` counts as fixed, as does anything but a literal false.
  if (fix !== false) return 'none'
  const trigger = kindKey(dismissTrigger)
  return trigger === 'click' || trigger === 'keydown' ? trigger : 'dblclick'
}

/** A colour, or each stop of a gradient, with an opacity drawn in. Named colours stay as they are. */
export function withOpacity(color: unknown, opacity: number): unknown {
  // At full opacity even 'none' comes back unchanged; only below 1 does it become 'transparent'.
  if (opacity >= 1) return color
  // A stop is an array as well, so `[0.2, '#000']` goes through here again. Its offset is a number
  // and passes untouched through the check for strings below.
  if (Array.isArray(color)) return color.map(stop => withOpacity(stop, opacity))
  if (color == null || color === '' || color === 'none' || color === 'transparent') return 'transparent'
  if (typeof color !== 'string') return color
  const channels = readHex(color.trim()) ?? readRgb(color.trim())
  if (!channels) return color
  const [red, green, blue, alpha = 1] = channels
  // The colour's own alpha is multiplied, not replaced: 0.5 faded by 0.5 gives 0.25.
  return `rgba(${red}, ${green}, ${blue}, ${clamp(alpha * opacity, 0, 1)})`
}

function readHex(color: string) {
  // Three or six digits only. Forms with alpha, of four or eight digits, aren't read, and
  // `withOpacity` returns such a colour unchanged.
  const digits = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(color)?.[1]
  // Each digit is doubled, so '#fff' becomes 'ffffff' and then 255, 255, 255.
  const full = digits?.length === 3 ? digits.replace(/./g, '$&$&') : digits
  return full?.match(/../g)?.map(pair => parseInt(pair, 16))
}

function readRgb(color: string) {
  const inner = /^rgba?\(([^)]*)\)$/i.exec(color)?.[1]
  // Splitting at spaces, commas and slashes reads 'rgb(1 2 3 / 0.5)' like 'rgba(1, 2, 3, 0.5)'.
  const numbers = inner
    ?.split(/[\s,/]+/)
    .filter(Boolean)
    .map(Number)
  // A percentage becomes NaN and makes the whole colour unreadable, so it isn't faded by half its
  // channels.
  return numbers && (numbers.length === 3 || numbers.length === 4) && numbers.every(Number.isFinite)
    ? numbers
    : undefined
}

export const isPanelRecord = (record: unknown) => isRecord(record) && kindKey(record.objType) === 'infopanel'
