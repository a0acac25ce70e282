import type { TextModelEntry } from '#contracts/models/text-model-registry'
import type { TextBilling } from '#contracts/models/text-models'
import type { AgentModelOptions } from '#cloud-client/agent-model'

/** Who asks. */
export type AiSession = { role?: string; userId?: string }

/** What the operator of a service has set. */
export type Management = {
  /** `models` is false for a paused model. */
  settings(): { models?: Record<string, boolean> }
  /** `models`, unless empty, are the only ones opened to the account. */
  user(id: string): { models?: string[] } | undefined
  costPolicy(modelId: string): Partial<CostPolicy> | undefined
}

type CostPolicy = {
  creditsPerSecond: Record<string, number>
  minimumCredits: number
  billingMode: string
  pricingNotice: string
  inputPricing: object | null
}

type CatalogueModel = {
  modelId: string
  configured?: boolean
  upstreamStale?: boolean
  upstreamIncomplete?: boolean
  sizes: { value: string; ratio?: string }[]
  unpricedSizes?: string[]
  maxReferences?: number
}
export type CatalogueImage = CatalogueModel & { imageRatios?: string[] }
export type CatalogueVideo = CatalogueModel & {
  durations: number[]
  maxDurationByResolution?: Record<string, number>
}

/** Sends a model's call and keeps its account. */
export type TextMeter = { fetch: typeof fetch; summary(): TextBilling }

/** What a service that offers the app's own models has; the desktop only asks such a service. */
export type CloudServices<Session extends AiSession> = {
  publicTextCatalog(): (Pick<TextModelEntry, 'id'> &
    Partial<Pick<TextModelEntry, 'protocol' | 'contextWindow' | 'maxOutputTokens'>>)[]
  textChannelReady(modelId: string): boolean
  textModelById(modelId: string): TextModelEntry | null | undefined
  textSettings(
    modelId: string,
    session: Session,
  ): { enabled: boolean } & Pick<AgentModelOptions, 'apiKey' | 'baseUrl'>
  /** These two fail to refuse. */
  assertTextAccess(session: Session): unknown
  assertTextIdentity(session: Session): unknown
  createTextMeter(session: Session, source: string): TextMeter

  publicModelCatalog(): CatalogueImage[]
  publicVideoCatalog(): CatalogueVideo[]
  /** The model under its present pricing, where that can differ from the catalogue's. */
  activeModelForSettings?(modelId: string): CatalogueImage | undefined
  imageCreditsPerImage(model: CatalogueImage): number
  imageCreditsBySize(model: CatalogueImage): Record<string, number>
  refreshUpstreamMediaCatalog?(): Promise<unknown>
  generationTimingResolver?(): (
    modelId: string,
    kind: 'image' | 'video',
    durations?: number[],
  ) => object | undefined
}

export type AiHost<Session extends AiSession> = {
  management: Management
  cloudServices: CloudServices<Session>
}

/** Why an account can't have one of the app's own models; undefined where it can. */
export function barrierOf({ settings, user }: Management, { userId = '' }: AiSession, modelId: string) {
  if (settings().models?.[modelId] === false) return 'paused'
  const opened = user(userId)?.models ?? []
  return opened.length && !opened.includes(modelId) ? 'closed' : undefined
}
