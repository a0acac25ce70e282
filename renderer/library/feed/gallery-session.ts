/*
 * Turns a session file of uncertain quality into a typed session, then joins it with the works
 * that the library returned. The header fields and the id are checked strictly and throw;
 * everything after that goes through a schema whose fields fall back to empty values instead of
 * failing. Reading comes first, because merging relies on trimmed, unique, non-empty ids.
 */
import { z } from 'zod'
import { isRecord } from '#contracts/json'
import { gallerySessionId } from './gallery-session-id.ts'

/** Works that an agent has put together for one idea. */
export type GallerySession = ReturnType<typeof readGallerySession>

export function readGallerySession(file: unknown, id: string) {
  if (!isRecord(file)) throw new Error('Gallery session is not a JSON object')
  if (file.schema_version !== 'kvt-gallery-session-v1') throw new Error('Unsupported gallery session schema')
  if (file.taxonomy_version !== 'kvt-visual-v2')
    throw new Error('Gallery session is not based on kvt-visual-v2')
  // The comparison is exact, so `id` must already be in the spelling that `gallerySessionId`
  // returns.
  if (gallerySessionId(file.session_id) !== id)
    throw new Error('Gallery session ID does not match the requested session')
  const { references: all, ...rest } = session.parse(file)
  // Ranks are given before filtering and so count places in the file: in the list "2", null, "1"
  // an unranked "1" gets 3. Of entries with the same id the first stays.
  const references = all
    .map((entry, index) => ({ ...entry, rank: entry.rank ?? index + 1 }))
    .filter(
      ({ tweet_id }, index) => tweet_id && all.findIndex(other => other.tweet_id === tweet_id) === index,
    )
  if (!references.length) throw new Error('Gallery session contains no references')
  return { ...rest, session_id: id, references }
}

/** The works in the session's order, and the ids of those that the library no longer has. */
export function mergeSession<Item extends { tweet_id: unknown }>(
  { references }: GallerySession,
  found: Item[],
) {
  // Keys are strings because the library's ids may be numbers, while the session's are strings.
  const byId = new Map(found.map(item => [String(item.tweet_id), item]))
  return {
    items: references.flatMap(session_reference => {
      const item = byId.get(session_reference.tweet_id)
      return item ? [{ ...item, tweet_id: session_reference.tweet_id, session_reference }] : []
    }),
    missing: references.map(({ tweet_id }) => tweet_id).filter(id => !byId.has(id)),
  }
}

// A model wrote the file: what is missing or odd counts as empty.
const text = z.string().trim().catch('')
const number = z.number().optional().catch(undefined)
/**
 * A bad text inside a list has become '' by now and is dropped alone, so it doesn't cost the whole
 * list. What isn't an array becomes an empty one.
 */
const listOf = <Entry extends z.ZodType>(entry: Entry) =>
  z
    .array(entry)
    .catch([])
    .transform(entries => entries.filter(kept => kept !== ''))
/**
 * A null or a missing value is parsed as {}, so the fields still get their defaults.
 */
const recordOf = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.preprocess(value => (isRecord(value) ? value : {}), z.object(shape))

/**
 * The object form must stand first: `text` accepts anything, turning what isn't a string into ''.
 */
const reason = z.union([
  z.object({
    ...{ type: text, value: text, scope: text },
    ...{ values: listOf(text), matched_by: listOf(text), count: number, percentile: number },
  }),
  text,
])

const session = z.object({
  created_at: text,
  intent: text,
  locale: z.enum(['zh-Hans', 'en']).catch('en'),
  creative_spec: z.looseObject({}).catch({}),
  derived_prompt: recordOf({ en: text, 'zh-Hans': text }),
  references: listOf(
    recordOf({
      tweet_id: text,
      rank: number,
      score: number,
      match_kind: z.enum(['exact', 'related']).catch('exact'),
      missing_constraints: listOf(text),
      match_reasons: listOf(reason),
    }),
  ),
})
