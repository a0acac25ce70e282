import type { ProtocolFields } from './protocol-fields.ts'
import type { ProviderModel, ProviderProtocol, TextModelInput, ThinkingLevel } from './text-models.ts'

/** A text model with everything settled that a request to it needs. */
export type TextModelEntry = Omit<ProviderModel, 'maxTokensField'> & {
  provider: string
  protocol: ProviderProtocol
  contextWindow: number
  maxOutputTokens: number
  /** Where the values came from. */
  sources: { protocol: string; contextWindow: string; maxOutputTokens: string }
  fields: ProtocolFields
  input: TextModelInput[]
  reasoningEffort?: ThinkingLevel
  /** Passed on to the model library as they are. */
  inputLimits?: object
  promptCache?: object
  samplingParams?: Record<string, unknown>
  samplingParamsByThinkingLevel?: object
  headers?: Record<string, string>
}

/** A model as a catalogue names it; also an entry that has been settled before, which stays as it is. */
export type TextModelSource = Partial<TextModelEntry> &
  Pick<TextModelEntry, 'id' | 'provider' | 'protocol'> &
  Pick<ProviderModel, 'maxTokensField'> & {
    protocolSource?: string
    contextSource?: string
    maxOutputSource?: string
  }
