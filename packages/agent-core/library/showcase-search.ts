/*
 * Searches a catalogue that is already in memory. Candidates are first chosen by medium and put in
 * order, then filtered by tool, tag and search words, and only the requested slice is turned into
 * library items. All comparisons use the same normalized text, so case and runs of spaces don't
 * matter.
 */
import type { LibraryItem, ShowcaseCatalog, ShowcaseWork } from '#contracts/library/library-records'
import type { LibraryMedia, LibraryPage, LibraryQuery } from './library-query.ts'

export type ShowcaseCandidate = ShowcaseWork & { linkOnly?: true }

const MOST_TERMS = 24

export function searchShowcase(catalog: ShowcaseCatalog, query: LibraryQuery): LibraryPage {
  const { offset, limit } = query
  const terms = normalize(query.query).split(' ').filter(Boolean).slice(0, MOST_TERMS)
  // An empty tool or tag matches every work, because every text includes the empty one.
  const matches = showcaseCandidates(catalog, query.media, query.sort).filter(
    work =>
      normalize(work.model).includes(normalize(query.tool)) &&
      hasTag(work, normalize(query.tag)) &&
      hasTerms(work, terms),
  )
  return {
    datasetVersion: catalog.version,
    datasetReady: true,
    total: matches.length,
    offset,
    limit,
    items: matches.slice(offset, offset + limit).map(showcaseItem),
  }
}

/** Linked works are the newer part of a catalogue, and stand in it with the newest first. */
export function showcaseCandidates(
  catalog: ShowcaseCatalog,
  media: LibraryMedia,
  sort = '',
): ShowcaseCandidate[] {
  // Films count as videos, so a search for images leaves only linked works.
  const films = media === 'image' ? [] : catalog.films
  const linked = (catalog.linkedWorks ?? [])
    .filter(work => media === 'all' || work.media === media)
    .map(work => ({ ...work, linkOnly: true as const }))
  // `reverse` works in place, but on the new array made above, so the catalogue keeps its order.
  // The films keep theirs under either sort.
  return sort === 'oldest' ? [...films, ...linked.reverse()] : [...linked, ...films]
}

function hasTerms(work: ShowcaseWork, terms: string[]) {
  if (!terms.length) return true
  const { title, category, summary, theme, model, creator, sourceId, caseUrl, prompt } = work
  const texts = [title, category, summary, theme, model, creator, sourceId, caseUrl, prompt]
  const text = normalize([...texts.flat(), ...Object.values(translationsOf(work))].join(' '))
  // Every term must occur somewhere, even inside a longer word, and different terms may be found
  // in different fields.
  return terms.every(term => text.includes(term))
}

function hasTag({ theme, model, category }: ShowcaseWork, tag: string) {
  // `theme:x` must equal the theme, `model:x` may be part of the model, and `category:x` or a bare
  // `x` may be part of the theme or a category. Any other dimension matches nothing here.
  const [dimension, value = ''] = tag.includes(':') ? tag.split(':').map(normalize) : ['', tag]
  if (dimension === 'theme') return normalize(theme) === value
  if (dimension === 'model') return normalize(model).includes(value)
  return (
    (!dimension || dimension === 'category') &&
    [theme, ...category].some(text => normalize(text).includes(value))
  )
}

function showcaseItem(work: ShowcaseCandidate): LibraryItem {
  const id = `showcase:${work.id}`
  const prompt = String(work.prompt ?? '').trim()
  const translations = translationsOf(work)
  // Makes a relative path without its query: `/media/a.jpg?v=3` becomes `media/a.jpg`.
  const [poster, video] = [work.poster, work.video].map(path => path?.replace(/^\/+|\?.*$/g, ''))
  return {
    source: 'showcase',
    id,
    ...(work.linkOnly && { linkOnly: true, media: work.media, createdAt: work.createdAt }),
    title: work.title,
    category: work.category,
    summary: [work.summary ?? []].flat(),
    theme: work.theme ?? '',
    author: work.creator ?? '',
    tool: work.model ?? '',
    prompt,
    promptAvailable: prompt !== '',
    ...(Object.keys(translations).length > 0 && { translations }),
    sourceUrl: work.sourceUrl ?? '',
    caseUrl: work.caseUrl ?? '',
    sourceId: work.sourceId || work.id,
    images: poster ? [{ id: `${id}:poster`, index: 0, url: '', local: poster }] : [],
    playback: work.playback,
    videos: video ? [{ id: `${id}:video`, index: 0, url: '', local: video, poster: poster ?? null }] : [],
  }
}

/**
 * Blank translations are left out, so an empty object means there are none.
 */
const translationsOf = ({ translations }: ShowcaseWork): Record<string, string> =>
  Object.fromEntries(
    ['zh-Hans', 'en']
      .map(code => [code, String(translations?.[code] ?? '').trim()])
      .filter(([, text]) => text),
  )

/**
 * Use it on both sides of a comparison; a raw query with capitals would never match.
 */
const normalize = (value: unknown) =>
  String(value ?? '')
    .toLocaleLowerCase()
    .replace(/\s+/g, ' ')
    .trim()
