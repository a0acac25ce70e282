/*
 * Checks the showcase's JSON documents before a caller uses them: the catalogue, its search index,
 * a film's detail and the translations. A validator hands its document and a zod schema to
 * `checked`, which returns the parsed data or throws the 503 failure. The index and a detail are
 * also compared with what the caller expects, so a well-formed document of another version fails
 * too.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { withoutNulls } from '#contracts/json'
import type { ArchiveTranslations, ShowcaseCatalog } from '#contracts/library/library-records'
import { originalWorkLink } from '#contracts/media/source-links'

export const VERSION = /^[0-9a-f]{64}$/
export const ID = /^[\w-]{1,120}$/
export const PREFIX = '/library-content/showcase'
export const unavailable = (cause?: unknown) => failure('精选内容暂时无法读取，请重试', 503, { cause })

export type ShowcaseDetail = z.infer<typeof detail>

const id = z.string().regex(ID)
const texts = z.array(z.string())
const release = { schema: z.literal(1), version: z.string().regex(VERSION) }

/**
 * Has to resolve below /showcase/ or /landing/. '//host/x' fails the first test;
 * '/showcase/../api' passes it, but resolves to '/api' and fails the last.
 */
const mediaPath = z.string().refine(text => {
  if (!/^\/(?!\/)/.test(text) || /[\\\0-\x1f]/.test(text)) return false
  // Encoded slashes, backslashes and dots are refused in the path alone; after ? or # they may
  // stand.
  const isEncoded = /%(2f|5c|2e)/i.test(text.split(/[?#]/)[0]!)
  return !isEncoded && /^\/(showcase|landing)\//.test(new URL(text, 'https://showcase.invalid').pathname)
})

const film = z.looseObject({
  id,
  title: texts,
  category: texts,
  theme: z.string(),
  hasPrompt: z.boolean(),
  video: mediaPath,
  poster: mediaPath,
})

const linkedWork = z.looseObject({
  id,
  media: z.enum(['image', 'video']),
  title: texts.refine(titles => titles.some(title => title.trim())),
  category: texts,
  sourceUrl: z.string().refine(address => originalWorkLink(URL.parse(address))),
})

const catalog = z
  .looseObject({
    ...release,
    films: z.array(film).max(5000),
    themes: z.array(z.looseObject({ id, category: texts })),
    linkedWorks: z.array(linkedWork).max(5000).optional(),
  })
  .refine(({ films, linkedWorks = [] }) => {
    // Ids are unique across both lists together: films a and b with a linked work a make three
    // works but a set of two, and fail.
    const works = [...films, ...linkedWorks]
    return new Set(works.map(work => work.id)).size === works.length
  })

const withPrompts = z.array(z.looseObject({ prompt: z.string(), translations: z.looseObject({}) }))

/**
 * Loose objects keep members that aren't named here, while `translations` is strict: a third
 * language fails the document.
 */
const detail = z.looseObject({
  ...release,
  id,
  prompt: z.string(),
  translations: z.strictObject({ 'zh-Hans': z.string().optional(), en: z.string().optional() }),
  playback: z.looseObject({
    fallback: mediaPath.optional(),
    adaptive: z.looseObject({ master: mediaPath, manifest: z.string(), low: z.string() }).optional(),
  }),
})

const translations = z.looseObject({
  ...release,
  items: z.record(
    z.string().regex(/^\d{10,24}$/),
    z.looseObject({ sourceSha256: z.string().regex(VERSION), 'zh-Hans': z.string(), en: z.string() }),
  ),
})

export const validateShowcase = (document: unknown) => checked(catalog, document) as ShowcaseCatalog

/** The index must be that of this very catalogue. */
export function validateSearchIndex(document: unknown, current: ShowcaseCatalog) {
  const index = validateShowcase(document)
  // Version and counts, such as "<version>,12,3"; a catalogue without `linkedWorks` counts 0
  // there. Ids and titles aren't compared.
  const outline = ({ version, films, linkedWorks = [] }: ShowcaseCatalog) =>
    [version, films.length, linkedWorks.length].join()
  // Run for its failure alone: films of the index need the prompt and translations that the
  // catalogue's schema doesn't ask for.
  checked(withPrompts, index.films)
  if (outline(index) !== outline(current)) throw unavailable()
  return index
}

export function validateDetail(document: unknown, version: string, filmId: string) {
  const found = checked(detail, document)
  if (found.version !== version || found.id !== filmId) throw unavailable()
  return found
}

export const validateTranslations = (document: unknown): { items: ArchiveTranslations } =>
  checked(translations, document)

function checked<Schema extends z.ZodType>(schema: Schema, document: unknown) {
  const { data, error } = schema.safeParse(withoutNulls(document))
  if (error) throw unavailable(error)
  return data
}
