/*
 * Serves the library's feed, catalogue, posts, videos and images, passes on its public files, and
 * imports a video into the current project. The handler takes GET and HEAD requests for public
 * files itself and leaves everything else to the route table. Work for a request runs under a
 * signal that belongs to it, so it can stop when the client leaves.
 */
import { readLibraryMedia } from '#agent-core/library/library-query'
import { libraryApi, libraryImportApi } from '#contracts/api/library'
import { failure } from '#contracts/errors'
import { incomingRequestSignal } from '#runtime-core/http/http-incoming-requests'
import { projectNow } from '#runtime-core/http/request-project'
import { withRequestSignal } from '#runtime-core/http/request-signal'
import type { Area } from '#runtime-core/http/routes'
import { apiRoutes, passedOn } from '#runtime/api-routes'
import { readFeed } from '#runtime/library/feed'
import { importLibraryVideo } from '#runtime/library/import-library-video'
import { passOn, passOnImage } from '#runtime/library/pass-on'
import { type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

const PUBLIC_FILE = /^\/(images|previews|thumbs|showcase|landing|_kvt\/sessions)\//

/** The inspiration library, which the service offers to everybody: its works, their files, and taking a video home. */
export function createLibraryArea(services: RuntimeServices): Area {
  const { cloud, library, archiveVideo, files, media, web } = services
  // The assertion relies on a signal being registered for each request that gets here; otherwise
  // undefined would be passed on unnoticed.
  const signalOf = ({ request }: Pick<RouteCall, 'request'>) => incomingRequestSignal(request)!

  // Serves GET and HEAD alike, since method and range are handed to the source. Only a failure to
  // reach the source is translated; an error while passing the answer on keeps its own form.
  async function video(call: RouteCall) {
    const { request, response, params } = call
    const asked = { method: request.method, range: request.headers.range, signal: signalOf(call) }
    await passOn(await archiveVideo(params.id!, Number(params.index), asked).catch(unreachable), response)
  }

  const routes = routeTable({
    ...passedOn(libraryApi, {
      items: call => readFeed(services, call.url.searchParams, signalOf(call)),
      catalog: call => library.catalog(readLibraryMedia(call.url.searchParams.get('media')), signalOf(call)),
      posts: call => library.archive.rawPosts(call.url.searchParams, signalOf(call)),
      video,
      image: call => passOnImage(web, call.url.searchParams.get('url'), call.response, signalOf(call)),
    }),
    [`HEAD ${libraryApi.video.path}`]: video,
    'GET /api/catalog': call => library.archive.rawCatalog(call.url.searchParams, signalOf(call)),

    ...apiRoutes(libraryImportApi, {
      video({ sources }, call) {
        // The account is remembered before the import starts. assertCurrent reads the service
        // again at each call and throws 409 if the account has changed since.
        const { account } = cloud
        const project = projectNow()
        // whoever cancels wants no video in the project
        return withRequestSignal(call.request, call.response, signalOf(call), signal =>
          importLibraryVideo({
            ...{ sources, project, files, signal },
            cloud: { publicFile: (path, request) => cloud.publicFile(path, request), archiveVideo },
            ensureTools: media.ensureTools,
            assertCurrent() {
              if (cloud.account !== account) throw failure('工作区账号已切换，请刷新页面', 409)
            },
          }),
        )
      },
    }),
  })

  return {
    async handle(request, response, url, helpers) {
      const { method, headers } = request
      // Parsing the address resolves plain steps such as "..", but an encoded slash stays as it
      // is. So /showcase/..%2Fapi%2Fprompts still looks like a public file and has to be refused
      // below.
      const { pathname, search } = url
      if (!PUBLIC_FILE.test(pathname) || (method !== 'GET' && method !== 'HEAD'))
        return routes(request, response, url, helpers)
      // another server might read these as steps out of the folder
      if (/%(2f|5c|2e)/i.test(pathname)) throw failure('灵感库文件地址无效', 400)
      // Of the client's headers only the range goes to the cloud; cookies and the rest stay here.
      const range = new Headers(headers.range ? { range: headers.range } : {})
      const file = await cloud
        .publicFile(pathname + search, { method, headers: range, signal: signalOf({ request }) })
        .catch(unreachable)
      // Files under /_kvt/ may not be kept by the browser, even when they arrive successfully.
      await passOn(file, response, { keep: !pathname.startsWith('/_kvt/') })
      return true
    },
  }
}

/** A connection that fails has no words of its own. */
function unreachable(cause: unknown): never {
  // fetch reports a failed connection as a TypeError, which becomes a 502 with the original as its
  // cause. Other errors, such as a cancelled request, pass through unchanged.
  throw cause instanceof TypeError ? failure('灵感库暂时不可用', 502, { cause }) : cause
}
