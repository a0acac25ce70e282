/*
 * Brings up the local HTTP server and hands back the handle by which the rest of the program uses
 * and stops it. The port comes first because the services need the address; then services and
 * areas are opened, and last the frame that answers requests. Whatever is opened goes on one
 * disposal stack, which unwinds in reverse both on a failed start and on a normal stop.
 */
import { randomBytes } from 'node:crypto'
import { type RequestListener, type Server, createServer } from 'node:http'
import { promisify } from 'node:util'
import { HttpIncomingRequests } from '#runtime-core/http/http-incoming-requests'
import type { Area } from '#runtime-core/http/routes'
import { failuresOf, throwFailures } from '#runtime-core/settle'
import { areas as allAreas } from './areas.ts'
import type { DesktopRuntime, DesktopRuntimeOptions } from './desktop-runtime.ts'
import { createFrame } from './frame.ts'
import { createRendererLifecycle } from './renderer-lifecycle.ts'
import { listenOnOwnPort } from './server-port.ts'
import { openServices } from './services.ts'

/** Listens, opens the stores, wires the areas; whatever was opened is closed again when a later step fails. */
export async function startServer(
  options: DesktopRuntimeOptions,
  areaTable = allAreas,
): Promise<DesktopRuntime> {
  // Closes everything if a later step throws. After `move` below it is empty, and returning closes
  // nothing.
  await using opened = new AsyncDisposableStack()

  // outside callers who know the port may come before the areas are there: they wait
  const frame = Promise.withResolvers<RequestListener>()
  const server = createServer(
    { keepAliveTimeout: 60_000, requestTimeout: 0 }, // uploads may be of any size
    async (request, response) => (await frame.promise)(request, response),
  )
  // Registered before listening, so a failed start of the listener is covered too.
  opened.defer(() => close(server))
  const address = `http://127.0.0.1:${await listenOnOwnPort(server, options.directory)}`

  const areas: Area[] = []
  // Reads `areas` at the time of the call, as the list is filled only later. The async wrapper
  // turns a synchronous throw into a rejection, so the other areas are still told.
  const tellAreas = (tell: (area: Area) => unknown) => settle(areas.map(async area => tell(area)))
  const requests = new HttpIncomingRequests({ retireResponses: true })
  const renderer = createRendererLifecycle({
    detached: epoch => tellAreas(area => area.retireDocument?.(epoch)),
    drained: epoch => tellAreas(area => area.finishDocument?.(epoch)),
  })
  const accountChanged = () => {
    tellAreas(area => area.accountChanged?.()).catch(error => console.error('Account change:', error))
  }
  const services = await openServices({ options, address, requests, renderer, accountChanged }, opened)

  areas.push(...areaTable.map(create => create(services)))
  // Registered last and so run first: requests and areas end while the services they use are still
  // open.
  opened.defer(() => settle([requests.stop(), ...areas.map(async area => area.stop?.())]))

  const token = randomBytes(32).toString('base64url')
  const { directory, webRoot } = options
  frame.resolve(createFrame({ address, token, directory, webRoot, areas, requests, renderer }))

  const running = opened.move()
  let stopped: Promise<void> | undefined
  return {
    address,
    token,
    // Repeated calls share one promise, so closing happens once.
    stop: () => (stopped ??= running.disposeAsync()),
    renderer,
    cloud: services.cloud,
    localFile: (path, project) => services.localFiles(path, project, { prepare: true }),
    grantCanvasPluginAccess: async (account, authRevision) => ({
      endpoint: `${address}/mcp`,
      token: await services.mcpAccess.grant(account, authRevision),
    }),
    computer: services.computer,
  }
}

/** Waits for all of them, and fails when one has failed. */
const settle = async (work: Promise<unknown>[]) =>
  throwFailures(await failuresOf(work), 'Parts of the server have failed')

async function close(server: Server) {
  // Closing a server that never listened would fail and hide the first error.
  if (!server.listening) return
  // Refuses new connections first, then cuts the open ones; waiting before the cut could last as
  // long as a stream.
  const closed = promisify(server.close.bind(server))()
  server.closeAllConnections()
  await closed
}
