/*
 * Searches, counts and describes the collected works held in memory. A search filters, sorts and
 * cuts one page before describeWork shapes its items, while the catalog counts tools and tags over
 * the works of one medium. Both rely on tagsOf, so a tag value from the catalog can be used as a
 * search filter. Works without translations of their own are described with none, and
 * archiveTranslations supplies those separately.
 */
import { digest } from '#tools/local-cloud/frame/state'
import { archiveVersion, tagLabels, type Work, works } from './works.ts'

/** Searches the archive of collected works. */
export function searchArchive(query: URLSearchParams) {
  // Blank pieces are dropped, so a query without words matches each work.
  const words = (query.get('q') ?? '').toLowerCase().split(/\s+/).filter(Boolean)
  const ids = query.get('ids')?.split(',')
  const [tag, tool, media] = ['tag', 'tool', 'media'].map(name => query.get(name) ?? '')
  // The filters must hold together, and each word may occur in any translation, also inside a
  // longer word. The line break in the join keeps a word from matching across two translations.
  // Since filter returns a new array, sorting and reversing leave the shared works untouched.
  const found = works
    .filter(
      work =>
        (!ids || ids.includes(work.id)) &&
        (!media || work.media === media) &&
        (!tool || work.tool.toLowerCase() === tool.toLowerCase()) &&
        (!tag || tagsOf(work).includes(tag)) &&
        words.every(word => Object.values(work.translations).join('\n').toLowerCase().includes(word)),
    )
    .sort((one, other) => other.createdAt.localeCompare(one.createdAt))
  if (query.get('sort') === 'oldest') found.reverse()

  // An offset beyond the last match gives an empty page, while total still counts the matches
  // before the cut.
  const offset = wholeNumber(query.get('offset'), 0, 100_000)
  const limit = wholeNumber(query.get('limit'), 24, 100)
  return {
    dataset_version: archiveVersion,
    dataset_ready: true,
    dataset_manifest_match: true,
    total: found.length,
    offset,
    limit,
    items: found.slice(offset, offset + limit).map(describeWork),
  }
}

export function archiveCatalog(media: string | null) {
  const shown = works.filter(work => !media || media === 'all' || work.media === media)
  const tags = countValues(shown.flatMap(tagsOf))
  // Tools and tags follow the chosen medium, but stats cover the whole archive whatever was asked
  // for.
  return {
    dataset_version: archiveVersion,
    tools: [...countValues(shown.map(work => work.tool))].map(([tool, count]) => ({ tool, count })),
    tags: [...tags].map(([value, count]) => {
      // Each tag of a work needs an entry in tagLabels; without one, this destructuring throws and
      // the catalog fails.
      const [label_zh, label_en] = tagLabels.get(value)!
      return { value, label_zh, label_en, count }
    }),
    stats: { images: works.filter(work => work.media === 'image').length, works: works.length },
  }
}

/** Translations of the works that carry none themselves. */
export function archiveTranslations() {
  // Keyed by work id. The digest of the prompt lets a reader tell which text the translations
  // belong to.
  const items = works
    .filter(work => !work.translated)
    .map(work => [work.id, { sourceSha256: digest(work.prompt), ...work.translations }])
  return { schema: 1, version: archiveVersion, items: Object.fromEntries(items) as object }
}

/** The one example of a set of references that an agent put together. The archive no longer has the last. */
export const sampleSession = {
  schema_version: 'kvt-gallery-session-v1',
  taxonomy_version: 'kvt-visual-v2',
  session_id: '3f2b8c1e-5d47-4a9b-8e61-7c0d9a4b2f15',
  created_at: '2026-06-01T08:00:00.000Z',
  intent: 'Winter animals in warm light',
  locale: 'en',
  creative_spec: {},
  derived_prompt: works[0]!.translations,
  references: [...works.slice(0, 4), { id: '1900000000000009999' }].map(({ id }, index) => ({
    tweet_id: id,
    rank: index + 1,
    score: 1 - index / 10,
    match_kind: index < 2 ? 'exact' : 'related',
    match_reasons: ['subject'],
    missing_constraints: [],
  })),
}

function describeWork(work: Work) {
  const {
    id,
    media,
    tool,
    prompt,
    translations,
    translated,
    tags,
    createdAt,
    pictures = 1,
    author = '',
  } = work
  const folder = `images/${id}`
  // Numbered from 1. The library draws image_1 to image_3, so a work with more pictures would list
  // paths that answer 404.
  const image = (index: number) => ({
    id: `${id}-${index}`,
    index,
    url: '',
    local: `${folder}/image_${index}.jpg`,
  })
  // Takes its id and index from the first image and replaces just the path, so a video's id ends
  // in -1 too.
  const video = { ...image(1), local: `${folder}/video_1.mp4`, poster: `${folder}/video_1.jpg` }
  return {
    tweet_id: id,
    author,
    tool,
    prompt_text: prompt,
    translations: translated && prompt ? translations : {},
    tweet_url: author && `https://x.com/${author}/status/${id}`,
    created_at: createdAt,
    tags,
    images: media === 'image' ? Array.from({ length: pictures }, (_, place) => image(place + 1)) : [],
    videos: media === 'video' ? [video] : [],
  }
}

/**
 * Joins category and name with a colon, the form used by the tag filter and as key of tagLabels.
 */
const tagsOf = ({ tags }: Work) =>
  Object.entries(tags).flatMap(([category, names]) => names.map(name => `${category}:${name}`))

/**
 * Values keep the order in which they first appear, not that of their counts.
 */
function countValues(values: string[]) {
  const counts = new Map<string, number>()
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1)
  return counts
}

/**
 * Negative, fractional and unreadable numbers give the fallback, larger ones the maximum: for
 * limit, -3 and 2.5 become 24, and 250 becomes 100.
 */
function wholeNumber(text: string | null, otherwise: number, most: number) {
  const value = Number(text ?? otherwise)
  return Number.isInteger(value) && value >= 0 ? Math.min(value, most) : otherwise
}
