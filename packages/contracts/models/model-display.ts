// i18n-ignore-file: the one Chinese text here is read by models
import { hasInternalErrorDetails } from '#contracts/error-copy/internal-details'
import { parseJson, trimmed } from '#contracts/json'

/** What users call a model whose id carries a vendor's product family or a build's date. */
const CUSTOMER_MODEL_NAMES: Readonly<Record<string, string>> = {
  'doubao-seedream-5-0-pro': 'seedream-5.0-pro',
  'doubao-seedream-5-0-flash': 'seedream-5.0-flash',
  'doubao-seedream-4-0': 'seedream-4.0',
  'doubao-seedream-5-0-pro-260628': 'seedream-5.0-pro',
  'doubao-seedream-5-0-flash-260915': 'seedream-5.0-flash',
  'doubao-seedream-4-0-20260415': 'seedream-4.0',
  'doubao-seedance-2-5-260628': 'seedance-2.5',
  'doubao-seedance-2-0-fast-260128': 'seedance-2.0-fast',
  'doubao-seedance-2-0-260128': 'seedance-2.0',
  'doubao-seedance-2-0-mini-260615': 'seedance-2.0-mini',
  'seedance-2-5': 'seedance-2.5',
  'doubao-seedance-2-5': 'seedance-2.5',
  'seedance-2-0-fast': 'seedance-2.0-fast',
  'doubao-seedance-2-0-fast': 'seedance-2.0-fast',
  'seedance-2-0-mini': 'seedance-2.0-mini',
  'doubao-seedance-2-0-mini': 'seedance-2.0-mini',
  'gemini-nano-banana-2.1': 'nano-banana-2.1',
  'gemini-3-pro-image': 'nano-banana-pro',
  'gemini-3.1-flash-lite-image': 'nano-banana-2-lite',
  'MiniMax-H3': 'minimax-h3',
  'wan3.0-video': 'wan-3.0',
  'wan3.0-video-prime': 'wan-3.0-prime',
}

/** How the agent speaks of models. */
export const CUSTOMER_MODEL_DISPLAY_POLICY =
  '介绍软件中的模型选择、生成状态和任务结果时，模型名称优先使用工具返回的 label 或 displayName，缺少名称时使用公开 modelId；调用工具时仍原样传递 modelId，不能把显示名称当成 ID。不要用供应商、渠道或网关名称给模型命名，不输出内部路由信息，不猜测供应商。生成状态说明使用普通用户能理解的表达，避免使用上游、服务端等内部术语。用户自行写入的创作内容保持原样。'

/** The model's id in an identifier: the id itself, or a picker's pair of provider and model, also as JSON. */
export function modelIdentifierText(value: unknown): string {
  if (Array.isArray(value)) {
    const [provider, model] = value
    return value.length === 2 && typeof provider === 'string' && typeof model === 'string' ? model.trim() : ''
  }
  if (typeof value !== 'string') return ''
  const text = value.trim()
  if (!/^[[{]/.test(text)) return text
  const parsed = parseJson(text)
  return Array.isArray(parsed) ? modelIdentifierText(parsed) : ''
}

export function customerModelName(identifier: unknown) {
  const id = modelIdentifierText(identifier)
  return Object.hasOwn(CUSTOMER_MODEL_NAMES, id) ? CUSTOMER_MODEL_NAMES[id]! : id
}

/** A group's name as the service gives it, unless it tells what is no user's business. */
export function customerModelGroupLabel<Fallback>(label: unknown, fallback: Fallback) {
  const text = trimmed(label)
  return text && !hasInternalErrorDetails(text) ? text : fallback
}
