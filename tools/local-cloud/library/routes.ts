/*
 * Connects the library's addresses to the archive search, the showcase data and the media drawn on
 * demand. Handlers return data to be sent as the answer, or send a file themselves once media has
 * produced it. Before a handler runs, the wrapper at the end asks troubles about the parts of the
 * library to which the path belongs. The current release also comes from troubles, so catalog,
 * search and film details agree on one version.
 */
import { extname } from 'node:path'
import { failure } from '#contracts/errors'
import { mediaTypes, sendFile } from '#tools/local-cloud/frame/files'
import type { Call, Route } from '#tools/local-cloud/frame/route'
import { archiveCatalog, archiveTranslations, sampleSession, searchArchive } from './archive.ts'
import type { LibraryMedia } from './media.ts'
import { masterPlaylist, showcaseCatalog, showcaseFilm } from './showcase.ts'
import type { LibraryPart, LibraryTroubles } from './troubles.ts'

/** Everything here is public: the app asks without the account's cookie. */
export function libraryRoutes(media: LibraryMedia, troubles: LibraryTroubles): Route[] {
  // The type follows from the extension without its dot. Each extension that media can return
  // needs an entry in mediaTypes, as the lookup has no fallback.
  async function send({ request, response }: Call, file: string) {
    await sendFile(request, response, { file, mime: mediaTypes[extname(file).slice(1)]! })
  }
  // Previews and thumbs share this with images, so the three addresses give the same full-size
  // file.
  const picture = async (call: Call) => send(call, await media.file(`images/${call.params.path!}`))
  const release = '/library-content/showcase/releases/:version'
  // Only the current release exists; a path with another version answers 404. Release handlers
  // call this before they build anything.
  const inRelease = (params: Record<string, string>) => {
    if (params.version !== troubles.release()) throw failure('请求的内容不存在', 404)
  }

  // Written without open, which the mapping below sets for each route.
  const routes: Omit<Route, 'open'>[] = [
    {
      at: 'GET /api/prompts',
      answer({ url }) {
        // searchArchive has a default for limit, but over HTTP a request must name one.
        if (!url.searchParams.get('limit')) throw failure('请求内容无法识别', 400)
        return searchArchive(url.searchParams)
      },
    },
    { at: 'GET /api/catalog', answer: ({ url }) => archiveCatalog(url.searchParams.get('media')) },
    { at: 'GET /library-content/archive/translations.json', answer: archiveTranslations },
    {
      at: 'GET /_kvt/sessions/:name',
      answer({ params }) {
        if (params.name !== `${sampleSession.session_id}.json`) throw failure('请求的内容不存在', 404)
        return sampleSession
      },
    },
    { at: 'GET /images/:path*', answer: picture },
    { at: 'GET /previews/:path*', answer: picture },
    { at: 'GET /thumbs/:path*', answer: picture },
    {
      at: 'GET /library-content/showcase/current.json',
      answer: () => showcaseCatalog(troubles.release(), { withPrompts: false }),
    },
    {
      at: `GET ${release}/search.json`,
      answer({ params }) {
        inRelease(params)
        return showcaseCatalog(troubles.release(), { withPrompts: true })
      },
    },
    {
      at: `GET ${release}/films/:id.json`,
      answer({ params }) {
        inRelease(params)
        return showcaseFilm(troubles.release(), params.id!, media)
      },
    },
    {
      at: 'GET /showcase/films/:film/master.m3u8',
      // The list is the same for any film, and the name isn't checked here. An unknown film
      // answers 404 when its low list is requested.
      answer({ response }) {
        response.writeHead(200, { 'content-type': mediaTypes.m3u8 }).end(masterPlaylist)
      },
    },
    {
      at: 'GET /showcase/films/:film/low/:name',
      answer: async call => send(call, await media.streamFile(call.params.film!, call.params.name!)),
    },
    {
      at: 'GET /showcase/:path*',
      answer: async call => send(call, await media.file(`showcase/${call.params.path!}`)),
    },
    {
      at: 'GET /landing/film-:film.webp',
      // The path lacks /showcase/, so trouble with the showcase doesn't touch this picture, though
      // it comes from the same folder.
      answer: async call => send(call, await media.file(`showcase/films/${call.params.film!}.webp`)),
    },
  ]
  return routes.map(({ at, answer }) => ({
    at,
    open: true,
    answer(call) {
      // A path can belong to several parts: /showcase/films/a/low/part1.ts is checked as showcase
      // and as pieces. The check runs per request, so a change in troubles takes effect at once.
      for (const [part, paths] of parts) if (paths.test(call.url.pathname)) troubles.assertUp(part)
      return answer(call)
    },
  }))
}

/**
 * The pattern for pieces leaves out part0.ts, so with trouble in the pieces a film's first piece
 * still loads and the following ones are affected.
 */
const parts: [LibraryPart, RegExp][] = [
  ['archive', /^\/api\//],
  ['showcase', /\/showcase\//],
  ['pieces', /\/part[1-9]\d*\.ts$/],
]
