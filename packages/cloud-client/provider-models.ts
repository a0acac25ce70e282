import { failure } from '#contracts/errors'
import { isRecord, recordOf, type JsonRecord } from '#contracts/json'
import { MOST_CONTEXT_TOKENS, MOST_OUTPUT_TOKENS } from '#contracts/models/provider-rules'
import { textModelFailureCopy } from '#contracts/models/text-model-errors'
import { type ProviderModel, type ProviderProtocol, TEXT_MODEL_INPUTS } from '#contracts/models/text-models'
import { readLimitedResponseText } from '#runtime-core/http/response-body'
import { providerRequestBaseUrl } from './provider-address.ts'
import { MODEL_LIMIT, type ProviderConnection, readProviderModel } from './provider-record.ts'

const LIST_TIMEOUT = 30_000
const LIST_CHARACTERS = 5 * 1024 * 1024

type ListProtocol = {
  path: (base: string) => string
  query?: Record<string, string>
  headers: (key: string) => Record<string, string>
  /** The query of the next page, if there is one. */
  next?: (page: JsonRecord) => [name: string, cursor: string] | undefined
}

const bearerList: ListProtocol = {
  path: base => `${base}/models`,
  headers: key => ({ authorization: `Bearer ${key}` }),
}

const listProtocols: Record<ProviderProtocol, ListProtocol> = {
  'openai-completions': bearerList,
  'openai-responses': bearerList,
  'openai-codex-responses': bearerList,
  'anthropic-messages': {
    path: base => `${base.replace(/\/v1$/, '')}/v1/models`,
    query: { limit: '1000' },
    headers: key => ({ 'x-api-key': key }),
    next({ has_more, last_id }) {
      if (!has_more) return undefined
      if (has_more !== true || typeof last_id !== 'string' || !last_id.trim())
        throw failure('模型列表分页标识无效，尚未读取完整列表')
      return ['after_id', last_id]
    },
  },
  'google-generative-ai': {
    path: base => `${base}/models`,
    query: { pageSize: '1000' },
    headers: key => ({ 'x-goog-api-key': key }),
    next: ({ nextPageToken: token }) => (token ? ['pageToken', String(token)] : undefined),
  },
}

/** Asks a service which models it offers. */
export async function fetchProviderModels(
  connection: Pick<ProviderConnection, 'apiUrl' | 'protocol' | 'apiKey' | 'oauthProvider'>,
  { fetchImpl, signal: caller }: { fetchImpl: typeof fetch; signal: AbortSignal },
): Promise<ProviderModel[]> {
  const { protocol, apiKey } = connection
  const list = listProtocols[protocol]
  const url = new URL(list.path(providerRequestBaseUrl(connection)))
  for (const [name, value] of Object.entries(list.query ?? {})) url.searchParams.set(name, value)
  const headers = {
    accept: 'application/json',
    ...(protocol === 'anthropic-messages' && { 'anthropic-version': '2023-06-01' }),
    ...(apiKey && list.headers(apiKey)),
  }
  const signal = AbortSignal.any([caller, AbortSignal.timeout(LIST_TIMEOUT)])

  const models = new Map<string, ProviderModel>()
  const cursors = new Set<string>()
  for (;;) {
    const page = await readPage(await fetchImpl(url, { headers, signal }), signal)
    for (const item of itemsOf(page)) {
      const model = isRecord(item) && readListedModel(item, protocol)
      if (model) models.set(model.id, model)
      if (models.size > MODEL_LIMIT) throw failure('模型数量超过 300')
    }
    const next = list.next?.(page)
    if (!next) return [...models.values()]
    if (cursors.has(next[1])) throw failure('模型列表分页游标重复')
    cursors.add(next[1])
    url.searchParams.set(...next)
  }
}

async function readPage(response: Response, signal: AbortSignal): Promise<JsonRecord> {
  const tooLarge = () => failure('模型列表响应过大')
  const text = await readLimitedResponseText(response, { maxLength: LIST_CHARACTERS, signal, tooLarge })
  let body: unknown
  try {
    body = JSON.parse(text)
  } catch {
    if (response.ok) throw failure('模型列表返回的不是 JSON')
  }
  const page = recordOf(body)
  if (response.ok) return page
  const { message, code, type } = isRecord(page.error) ? page.error : {}
  throw failure(textModelFailureCopy({ message, code: code ?? type, status: response.status }))
}

function itemsOf({ data, models }: JsonRecord): unknown[] {
  const items = data ?? models
  if (!Array.isArray(items)) throw failure('模型列表格式不受支持')
  return items
}

/** A model as its service describes it; services agree on little but the id. */
function readListedModel(item: JsonRecord, protocol: ProviderProtocol) {
  const isGoogle = protocol === 'google-generative-ai'
  const { supportedGenerationMethods: methods, architecture, top_provider: top } = item
  if (isGoogle && Array.isArray(methods) && !methods.includes('generateContent')) return undefined
  const name = String(item.id ?? item.name ?? '').trim()
  const id = isGoogle ? name.replace(/^models\//, '') : name
  if (!id) return undefined

  const inputs = [
    item.input_modalities,
    item.input,
    isRecord(architecture) && architecture.input_modalities,
  ].find(Array.isArray)
  const input = TEXT_MODEL_INPUTS.filter(kind => inputs?.includes(kind))
  return readProviderModel({
    id,
    label: item.display_name ?? item.displayName,
    available: true,
    reasoning: item.reasoning,
    thinkingLevelMap: item.thinkingLevelMap,
    reasoningEfforts: item.reasoningEfforts,
    contextWindow: limit(
      item.context_window ?? item.contextWindow ?? item.context_length ?? item.inputTokenLimit,
      MOST_CONTEXT_TOKENS,
    ),
    maxOutputTokens: limit(
      item.max_output_tokens ??
        item.maxOutputTokens ??
        item.outputTokenLimit ??
        (isRecord(top) ? top.max_completion_tokens : undefined),
      MOST_OUTPUT_TOKENS,
    ),
    input: input.length ? input : undefined,
  })
}

/** What a service says wrongly is as good as not said. */
const limit = (value: unknown, most: number) =>
  Number.isSafeInteger(value) && Number(value) > 0 && Number(value) <= most ? value : undefined
