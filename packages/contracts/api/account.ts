import { flag, get } from './endpoint.ts'

/** As the cloud service tells it; the user `local` stands for this device, where nobody is signed in. */
export type CloudUser = {
  id: string
  email?: string
  name?: string
  points?: number
  hasPassword?: boolean
  workspaceKey?: string
  cloudAccountKey?: string
}
export type CloudSession = { csrf?: string; role?: string; user?: CloudUser }

export const accountApi = {
  /** Whose files the page works on. `fresh` asks the cloud service again. */
  session: get('/api/imagine/session', { fresh: flag }).gives<{ session: CloudSession }>(),
  /** Who is signed in at this desktop; `expired` when the service has ended the session. */
  status: get('/api/desktop/status').gives<{ cloud: { account: CloudUser | null; expired: boolean } }>(),
}
