import { isRecord } from '#contracts/json'

const mediaTypes = { IMAGE: 'image/', MASK: 'image/', VIDEO: 'video/', AUDIO: 'audio/' } as const
const plainValues = {
  STRING: (value: unknown) => typeof value === 'string',
  BOOLEAN: (value: unknown) => typeof value === 'boolean',
  INT: Number.isSafeInteger,
  FLOAT: Number.isFinite,
}

export type MediaDataType = keyof typeof mediaTypes
export type PortDataType = keyof typeof plainValues | MediaDataType

/** An input (`target`) or output (`source`) of a node. */
export type NodePort = {
  /** Unique among the node's inputs, or outputs. */
  id: string
  type: 'source' | 'target'
  /** One type, several with commas between them, a list of such texts, or "*" for any. */
  dataType: string | string[]
  /** A translation key. */
  label?: string
}

/** A file of the project, or an address. */
export type MediaValue = { url: string; mimeType: string; downloadSource?: string; duration?: number }

/** What an output port holds. */
export type TypedValue =
  | { dataType: 'STRING'; value: string }
  | { dataType: 'BOOLEAN'; value: boolean }
  | { dataType: 'INT' | 'FLOAT'; value: number }
  | { dataType: MediaDataType; value: MediaValue }

export function isTypedValue(entry: unknown): entry is TypedValue {
  if (!isRecord(entry) || typeof entry.dataType !== 'string') return false
  const { dataType, value } = entry
  if (Object.hasOwn(plainValues, dataType)) return plainValues[dataType as keyof typeof plainValues](value)
  return Object.hasOwn(mediaTypes, dataType) && isMedia(value, mediaTypes[dataType as MediaDataType])
}

function isMedia(value: unknown, prefix: string) {
  if (!isRecord(value) || typeof value.url !== 'string' || typeof value.mimeType !== 'string') return false
  return value.url.trim() !== '' && value.mimeType.startsWith(prefix) && value.mimeType.length > prefix.length
}

/** Whether two declared types share one, or either takes any. */
export function isDataTypeCompatible(one: unknown, other: unknown) {
  const ones = typeNames(one)
  const others = typeNames(other)
  if (!ones.length || !others.length) return false
  return ones.includes('*') || others.includes('*') || ones.some(name => others.includes(name))
}

function typeNames(declared: unknown) {
  const texts: unknown[] = Array.isArray(declared) ? declared : [declared]
  if (!texts.every(text => typeof text === 'string')) return []
  return texts.flatMap(text => text.split(',').map(name => name.trim())).filter(Boolean)
}
