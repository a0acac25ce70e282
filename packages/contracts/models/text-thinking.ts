import { failure } from '#contracts/errors'
import type { ThinkingLevel, ThinkingLevelMap } from './text-models.ts'

type ThinkingModel = {
  reasoning?: boolean
  reasoningEfforts?: ThinkingLevel[]
  thinkingLevelMap?: ThinkingLevelMap
}

const OFFER_ORDER = ['off', 'low', 'medium', 'high', 'xhigh', 'max', 'minimal'] as const
const DEFAULT_ORDER = ['medium', 'low', 'high', 'minimal', 'xhigh', 'max'] as const

/** How deeply a model can be asked to think. Levels that mean the same to the vendor are offered once. */
export function textThinkingLevels({ reasoning, reasoningEfforts, thinkingLevelMap = {} }: ThinkingModel) {
  if (!reasoning) return []
  if (reasoningEfforts) return reasoningEfforts
  const offered = OFFER_ORDER.filter(level => typeof thinkingLevelMap[level] === 'string')
  return offered.filter(
    (level, index) =>
      offered.findIndex(other => thinkingLevelMap[other] === thinkingLevelMap[level]) === index,
  )
}

/** The level to send; none leaves the matter to the vendor. */
export function resolveTextThinking(model: ThinkingModel, requested?: string): ThinkingLevel | undefined {
  const levels: readonly ThinkingLevel[] = textThinkingLevels(model)
  if (requested && !(requested === 'off' && !levels.includes('off'))) {
    const level = levels.find(offered => offered === requested)
    if (!level) throw failure('当前模型不支持这个思考深度，请选择模型提供的档位')
    return level
  }
  const alwaysThinks = model.reasoning && model.thinkingLevelMap?.off === null
  return alwaysThinks ? DEFAULT_ORDER.find(level => levels.includes(level)) : undefined
}
