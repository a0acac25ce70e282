/*
 * Builds the service from its parts, gathers their routes into one list, serves them and returns a
 * handle for stopping it. The order of creation follows what each part takes: state comes first,
 * then the ledger, then the accounts and jobs that use it. The port is kept in the state, so a
 * later start can ask for it again.
 */
import { mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { createAccounts } from './account/accounts.ts'
import { createLedger } from './account/ledger.ts'
import { accountRoutes } from './account/routes.ts'
import { createFeedback } from './feedback/feedback.ts'
import { feedbackRoutes } from './feedback/routes.ts'
import { createControl, controlRoutes } from './frame/control.ts'
import { serve } from './frame/server.ts'
import { openState } from './frame/state.ts'
import { createJobs } from './generation/jobs.ts'
import { createPrices } from './generation/prices.ts'
import { createReferences, referenceRoutes } from './generation/references.ts'
import { generationRoutes } from './generation/routes.ts'
import { createLibraryMedia } from './library/media.ts'
import { libraryRoutes } from './library/routes.ts'
import { createLibraryTroubles } from './library/troubles.ts'
import { createModelService } from './models/model-service.ts'
import { modelRoutes } from './models/routes.ts'
import { searchRoutes } from './search/routes.ts'
import { textRoutes } from './text/routes.ts'
import { createReleases } from './updates/releases.ts'
import { updateRoutes } from './updates/routes.ts'

export type CloudOptions = {
  /** Holds the database and all media. */
  directory: string
  /** 0 takes the port of the last start, or a free one. */
  port: number
  /** Makes ids, tokens and media the same at every start with an empty directory. */
  seed?: string
}

/** Wires the subjects of the service and opens its port. */
export async function startCloud({ port, seed, ...options }: CloudOptions) {
  const directory = resolve(options.directory) // ffmpeg runs in folders of its own
  // The folder must exist before the state is opened in it. The mode gives access to its owner
  // alone, but applies only when the folder is created.
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  const state = openState(directory, seed)
  const ledger = createLedger(state)
  const accounts = createAccounts(state, ledger)
  const control = createControl(state)
  const prices = createPrices(state)
  const references = createReferences(state)
  const jobs = createJobs(state, ledger)
  const library = createLibraryTroubles()
  const libraryMedia = createLibraryMedia(directory)
  const releases = createReleases(directory)
  const models = createModelService(ledger)
  // controlRoutes receives the same objects as the other routes, so both sides work on one shared
  // state.
  const routes = [
    ...accountRoutes(accounts, ledger, jobs.reserved),
    ...modelRoutes(accounts),
    ...models.routes,
    ...referenceRoutes(references),
    ...generationRoutes({ accounts, control, jobs, prices, references }),
    ...textRoutes(state, ledger),
    ...feedbackRoutes(createFeedback(state)),
    ...libraryRoutes(libraryMedia, library),
    ...searchRoutes(),
    ...updateRoutes(releases),
    ...controlRoutes({ accounts, control, jobs, ledger, library, prices, releases }),
  ]

  // With port 0 the saved port is asked for, or 0 at a first start. `strict` is true just for a
  // port the caller named.
  const server = await serve({
    routes,
    accounts,
    port: port || Number(state.setting('port') ?? 0),
    strict: port > 0,
  })
  // Saved after listening, because a port chosen by the system is known only then.
  state.setting('port', String(server.port))
  return {
    origin: server.origin,
    directory,
    releases,
    // New requests end first, then the work in progress; the state closes last because jobs hold
    // on to it.
    async stop() {
      await server.stop()
      await Promise.all([jobs.stop(), models.stop(), libraryMedia.stop()])
      state.close()
    },
  }
}
