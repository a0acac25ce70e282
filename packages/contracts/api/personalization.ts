import { get, optionalText, post, text } from './endpoint.ts'

/** `revision` is null for a document that has never been written. */
export type PersonalDocument = { content: string; revision: string | null }

const DOCUMENTS = '/api/imagine/personalization'

/** What the user has written for the agent. */
export const personalizationApi = {
  read: get(DOCUMENTS, { document: text }).gives<PersonalDocument>(),
  /** `revision` is the one that the edits began with; without it the document must be new. */
  write: post(DOCUMENTS, {
    document: text,
    content: text,
    revision: optionalText,
  }).gives<PersonalDocument>(),
}
