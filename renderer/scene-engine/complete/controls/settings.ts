import type { JsonRecord } from '#contracts/json'
import { isFiniteNumber } from '#renderer/scene-engine/basics/values'

/** Copies those of the keys that the section gives as numbers. */
export function takeNumbers(controls: object, section: JsonRecord, ...keys: string[]) {
  for (const key of keys) if (isFiniteNumber(section[key])) Reflect.set(controls, key, section[key])
}

export function takeSwitches(controls: object, section: JsonRecord, ...keys: string[]) {
  for (const key of keys) if (key in section) Reflect.set(controls, key, Boolean(section[key]))
}
