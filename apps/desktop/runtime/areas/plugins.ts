/*
 * Connects the routes for node plug-ins and file viewers to the code that keeps them, and sends
 * their scripts to the page. Both kinds share one record of trusted scripts, which the export
 * consults too. Whatever alters a plug-in passes through one wrapper that checks the caller, reads
 * the body and binds the work to the request's signal; lists and script reads go without it.
 */
import type { OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { fileViewersApi, nodePluginsApi, pluginFilesApi } from '#contracts/api/plugins'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { incomingRequestSignal } from '#runtime-core/http/http-incoming-requests'
import { withRequestSignal } from '#runtime-core/http/request-signal'
import type { Area } from '#runtime-core/http/routes'
import { assertWorkspaceRequest } from '#runtime-core/http/workspace-request'
import { passedOn } from '#runtime/api-routes'
import { routeTable, type Route, type RouteCall } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'
import { createExtPlugins } from '#workspace-core/plugins/ext-plugins'
import type { InstallOptions } from '#workspace-core/plugins/incoming-script'
import { createNodePlugins } from '#workspace-core/plugins/node-plugins'
import { exportPlugin } from '#workspace-core/plugins/plugin-export'
import { openTrustedScripts } from '#workspace-core/plugins/trusted-scripts'

const KIB = 1024
const MIB = 1024 * KIB

/** Kinds of node and file viewers that others wrote: installed into a project, listed, and served to the page. */
export function createPluginsArea({ files, store, options }: RuntimeServices): Area {
  const trusted = openTrustedScripts(store)
  const nodes = createNodePlugins(files, trusted)
  const exts = createExtPlugins(files, trusted)
  const named = ({ url }: RouteCall) => url.searchParams.get('name')
  // Made anew for each install, so the variable is read at that moment. Only the exact text true
  // counts, and a packed app ignores it.
  const howTo = (signal: AbortSignal): InstallOptions => ({
    signal,
    allowPrivate: !options.packaged && process.env.KVT_PLUGIN_ALLOW_PRIVATE_HOSTS === 'true',
  })

  // Built once, because each of these also answers under a second method further down. Both
  // entries then share the same check and body limit.
  const saveExt = change(body => exts.saveConfig(body), 512 * KIB)
  const switchExt = change(body => exts.setEnabled(body))
  const uninstallExt = change(body => exts.uninstall(body))

  const routes = routeTable({
    ...passedOn(nodePluginsApi, {
      // The lists don't pass through change, so they build the same envelope of code and data
      // themselves.
      list: async () => ({ code: 200, data: await nodes.list() }),
      install: change((body, signal) => nodes.install(body, howTo(signal)), 22 * MIB),
      saveConfig: change(body => nodes.saveConfig(body), 256 * KIB),
      enable: change(body => nodes.toggle(body)),
      remove: change(body => nodes.remove(body)),
    }),

    ...passedOn(fileViewersApi, {
      list: async () => ({ code: 200, data: await exts.list() }),
      install: change((body, signal) => exts.install(body, howTo(signal)), 30 * MIB),
      saveConfig: saveExt,
      enable: switchExt,
      remove: uninstallExt,
    }),
    'PUT /api/ext/save': saveExt,
    'PUT /api/ext/setEnabled': switchExt,
    'DELETE /api/ext/uninstall': uninstallExt,

    ...passedOn(pluginFilesApi, {
      node: async call => sendScript(call.response, await nodes.script(named(call))),
      viewer: async call => sendScript(call.response, await exts.script(named(call))),
      async download(call) {
        const { url, response } = call
        const type = url.searchParams.get('type')
        // Awaited before any header is written, so a refused type or name can still answer with
        // its own status.
        const { fileName, bytes } = await exportPlugin(files, trusted, type, named(call))
        // These headers win over those of sendScript: the browser saves the script as a file, and
        // no-store replaces the private variant.
        sendScript(response, bytes, {
          'content-disposition': `attachment; filename="${fileName}"`,
          'cache-control': 'no-store',
        })
      },
    }),
  })

  return {
    async handle(request, response, url, helpers) {
      if (await routes(request, response, url, helpers)) return true
      // Comes after the table, or it would hide the real routes. An unknown path such as
      // /api/nodes/other ends here with its own words, while one under /api/plugins/ returns
      // false.
      if (url.pathname.startsWith('/api/nodes/')) throw failure('节点接口不存在', 404)
      if (url.pathname.startsWith('/api/ext/')) throw failure('文件扩展接口不存在', 404)
      return false
    },
  }
}

/** A route that only the page's own code may call. Its signal ends with the request: an install then writes nothing. */
function change(
  work: (body: JsonRecord, signal: AbortSignal) => Promise<unknown>,
  bodyLimit?: number,
): Route {
  return call => {
    const { request, response, helpers } = call
    // Checked before the body is read, so a request from elsewhere is refused without reading up
    // to 30 MiB first.
    assertWorkspaceRequest(request, helpers)
    return withRequestSignal(request, response, incomingRequestSignal(request), async signal => {
      const body = (await helpers.readJson(request, bodyLimit, signal)) as JsonRecord
      return { code: 200, data: await work(body, signal) }
    })
  }
}

/**
 * The length is counted in bytes, as scripts may hold characters of several bytes. The headers
 * given by the caller are spread last and can replace the defaults; nosniff holds the browser to
 * the declared type.
 */
function sendScript(response: ServerResponse, bytes: Buffer, headers: OutgoingHttpHeaders = {}) {
  response
    .writeHead(200, {
      'content-type': 'text/javascript; charset=utf-8',
      'content-length': bytes.length,
      'cache-control': 'private, no-store',
      'x-content-type-options': 'nosniff',
      ...headers,
    })
    .end(bytes)
}
