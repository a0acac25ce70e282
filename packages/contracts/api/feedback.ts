import { get, post, remove, text } from './endpoint.ts'

export type FeedbackKind = 'bug' | 'feature' | 'question'
export type FeedbackStatus = 'open' | 'closed'

/** A thread as the list has it. */
export type FeedbackEntry = {
  id: string
  number: number
  title: string
  category: FeedbackKind
  status: FeedbackStatus
  /** Words that the team has put on it. */
  labels: string[]
  updatedAt: string
  unread: boolean
  comments: number
}

/** A whole thread. The author `admin` is the team, any other the user. */
export type FeedbackThread = Omit<FeedbackEntry, 'unread' | 'comments' | 'updatedAt'> & {
  body: string
  createdAt: string
  files: { id: string; name: string }[]
  context?: { appVersion?: string; os?: string }
  thread: { id: string; author: string; body: string; createdAt: string }[]
}

/** In Base64. */
export type SentPicture = { name: string; mime: string; data: string }

type NewThread = {
  title: string
  body: string
  category: FeedbackKind
  context: { appVersion: string; platform: string; os: string; locale: string }
  attachments: SentPicture[]
}

const THREADS = '/api/imagine/feedback'
const THREAD = `${THREADS}/:id` as const

export const feedbackFilesApi = {
  /** A picture of a thread. */
  file: get(`${THREAD}/attachments/:file`, { id: text, file: text }).gives(),
}

/** The user's threads with the team, which the cloud service keeps. */
export const feedbackApi = {
  list: get(THREADS, { status: text }).gives<{ items?: FeedbackEntry[]; unread?: number }>(),
  read: get(THREAD, { id: text }).gives<FeedbackThread>(),
  begin: post(THREADS).takes<NewThread>().gives<FeedbackThread>(),
  reply: post(`${THREAD}/comments`, { id: text, body: text }).gives<FeedbackThread>(),
  setStatus: post(`${THREAD}/status`, { id: text, status: text }).gives<FeedbackThread>(),
  remove: remove(THREAD, { id: text }).gives<{ ok: true }>(),
}
