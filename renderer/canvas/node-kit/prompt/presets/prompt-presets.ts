/*
 * Keeps the user's own prompt presets and the ids of those used lately, both as lists in the app
 * settings. Each change reads the whole list and writes it back. Recent entries are stored as ids
 * and looked up on reading, so they show a preset's present text.
 */
import { isRecord } from '#contracts/json'
import { keepList, keptList } from '#renderer/app-settings'
import { officialPromptPresets } from './official-presets.ts'

export type PromptPreset = { id: string; title: string; prompt: string; mine?: true }

const MINE = 'quorvex.promptPresets.mine'
const RECENT = 'quorvex.promptPresets.recent'
const MOST_RECENT = 30

/** The newest first. */
export const listMinePromptPresets = () =>
  keptList(MINE)
    .filter(isRecord)
    .filter(({ id, prompt }) => typeof id === 'string' && typeof prompt === 'string')
    .map(preset => ({ ...preset, title: String(preset.title ?? ''), mine: true }) as PromptPreset)

/** One that is there already keeps its place. */
export function savePromptPreset({ id, title, prompt }: { id?: string; title: string; prompt: string }) {
  id ??= `mine:${crypto.randomUUID()}`
  const preset: PromptPreset = { id, title: title.trim(), prompt: prompt.trim(), mine: true }
  const mine = listMinePromptPresets()
  const index = mine.findIndex(other => other.id === id)
  keepList(MINE, index < 0 ? [preset, ...mine] : mine.with(index, preset))
  return preset
}

export function deletePromptPreset(id: string) {
  const others = listMinePromptPresets().filter(preset => preset.id !== id)
  keepList(MINE, others)
}

export function recentPromptPresets(): PromptPreset[] {
  const all = [...listMinePromptPresets(), ...officialPromptPresets()]
  // An id whose preset has been deleted finds nothing and is left out, though it stays stored.
  return keptList(RECENT).flatMap(id => all.find(preset => preset.id === id) ?? [])
}

export function markPromptPresetUsed(id: string) {
  // The set keeps the first occurrence: using b with a, b, c stored gives b, a, c.
  keepList(RECENT, [...new Set([id, ...keptList(RECENT)])].slice(0, MOST_RECENT))
}
