import { DEFAULT_CONTEXT_WINDOW } from '#contracts/models/text-model-registry'

const positive = (value: unknown) => (Number(value) > 0 ? Number(value) : undefined)

/** How long a question waits for its answer. */
export const QUESTION_WAIT_MS = positive(process.env.QUOR_AGENT_QUESTION_WAIT_MS) ?? 600_000

/** A failed request to a model is repeated three times; each pause is twice the one before. */
export const retryPolicy = () => ({ baseDelayMs: positive(process.env.QUOR_AGENT_RETRY_DELAY_MS) ?? 2000 })

export const resolveContextWindow = (known?: number) =>
  positive(known) ?? positive(process.env.KVT_TEXT_CONTEXT_WINDOW) ?? DEFAULT_CONTEXT_WINDOW
