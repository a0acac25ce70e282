import type { MediaModel } from '#contracts/models/media-models'
import type { ServiceTextModels } from '#contracts/models/service-text-models'
import { flag, get, text } from './endpoint.ts'

/** Of images or videos. */
type NamedModel = { id: string; label?: string }

/** What the page reads of the service's configuration. */
export type ServiceConfig = ServiceTextModels & {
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
