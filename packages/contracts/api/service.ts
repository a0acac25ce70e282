import type { MediaModel } from '#contracts/models/media-models'
import type { ProviderProtocol, TextModelInput, ThinkingLevel } from '#contracts/models/text-models'
import { flag, get, text } from './endpoint.ts'

type CloudTextModel = {
  id: string
  label?: string
  note?: string
  configured?: boolean
  paused?: boolean
  protocol?: ProviderProtocol
  input?: TextModelInput[]
  contextWindow?: number
  maxOutputTokens?: number
  reasoning?: boolean
  reasoningEffort?: ThinkingLevel
  reasoningEfforts?: ThinkingLevel[]
}

/** Of images or videos. */
type NamedModel = { id: string; label?: string }

/** What the page reads of the service's configuration. */
export type ServiceConfig = {
  textModels?: CloudTextModel[]
  defaultTextModel?: string
  /** False when the service's own text models are switched off. */
  textEnabled?: boolean
  models?: NamedModel[]
  videoModels?: NamedModel[]
  /** Whether whoever isn't known yet gets an account by signing in. */
  registrationEnabled?: boolean
}

export type Announcement = {
  id: string
  version: string | number
  level?: string
  dismissible?: boolean
  title: string
  body: string
  link?: { url: string; label?: string }
}

/** What the cloud service tells of itself, also to who isn't signed in. */
export const serviceApi = {
  config: get('/api/imagine/config', { fresh: flag }).gives<ServiceConfig>(),
  announcements: get('/api/imagine/announcements', { lang: text }).gives<{ items?: Announcement[] }>(),
}

/** What the service can make images and videos with. */
export const mediaModelsApi = {
  list: get('/api/ai/media/models').gives<{ code: number; message?: string; data?: MediaModel[] }>(),
}
