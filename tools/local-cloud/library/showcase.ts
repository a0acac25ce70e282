/*
 * Builds two answers from the constant list of films: a catalogue of all of them, with prompts
 * only on request, and one film's prompt with its playback data. Both carry the version that the
 * caller passes in.
 */
import { failure } from '#contracts/errors'
import type { LibraryMedia } from './media.ts'
import { type Film, films, themes } from './works.ts'

const mediaOf = ({ id }: Film) => ({
  video: `/showcase/films/${id}.mp4`,
  poster: `/showcase/films/${id}.webp`,
})
const translationsOf = ({ prompt: [zh, en] }: Film) => ({ 'zh-Hans': zh, en })

/** The list of films, with their prompts for who searches. */
export function showcaseCatalog(version: string, { withPrompts }: { withPrompts: boolean }) {
  return {
    schema: 1,
    version,
    films: films.map(film => {
      // hasPrompt stays true even when the prompt itself is left out.
      const { id, title, category, theme, summary, model, prompt } = film
      return {
        ...{ id, title, category, theme, summary, model, hasPrompt: true, ...mediaOf(film) },
        ...(withPrompts && { prompt: prompt[0], translations: translationsOf(film) }),
      }
    }),
    themes,
  }
}

export async function showcaseFilm(version: string, id: string, media: LibraryMedia) {
  // An unknown id fails before a playlist is asked for.
  const film = films.find(entry => entry.id === id)
  if (!film) throw failure('请求的内容不存在', 404)
  return {
    schema: 1,
    version,
    id,
    prompt: film.prompt[0],
    translations: translationsOf(film),
    playback: {
      fallback: mediaOf(film).video,
      adaptive: {
        master: `/showcase/films/${id}/master.m3u8`,
        manifest: masterPlaylist,
        low: await media.playlist(id),
      },
    },
  }
}

/**
 * The low address is relative, so a player resolves it against the master's, for example to
 * /showcase/films/celadon/low/index.m3u8.
 */
export const masterPlaylist = `#EXTM3U
#EXT-X-VERSION:3
#EXT-X-STREAM-INF:BANDWIDTH=900000,RESOLUTION=960x540
low/index.m3u8
`
