import { z } from 'zod'
import { failure } from '#contracts/errors'
import type { PicturePlan } from '#tools/local-cloud/media/picture'
import type { ClipPlan } from '#tools/local-cloud/media/clip'

export type Plan = PicturePlan | ClipPlan

/** A request that was checked: what it costs and what is to be made. */
export type Order = { model: string; modelLabel: string; prompt: string; points: number; plan: Plan }

/** What every generation request carries beside its own settings. */
export const commonFields = {
  model: z.string(),
  providerId: z.string(),
  prompt: z.string(),
  ratio: z.string().optional(),
}

/** Marks of references in a prompt stand for numbers that a person can read. */
export const captionOf = (prompt: string) => prompt.replace(/\{\{\s*ref\s*(\d+)\s*\}\}/g, '@$1').trim()

export function findModel<T extends { modelId: string }>(models: T[], id: string) {
  const model = models.find(({ modelId }) => modelId === id)
  if (!model) throw failure('当前模型不可用，请刷新模型列表并重新选择。', 422)
  return model
}

/** Width divided by height, or null for "auto" and "adaptive". */
export function parseRatio(ratio: string | undefined) {
  const [, width, height] = /^(\d+):(\d+)$/.exec(ratio ?? '') ?? []
  return width && height ? Number(width) / Number(height) : null
}

/** Encoders want even sides. */
export const even = (length: number) => Math.max(2, Math.round(length / 2) * 2)
