/*
 * Gives tests a way to steer the running service over HTTP, guarded by a token that is also
 * written into the data directory. `createControl` holds the shared state: the token, the received
 * orders and one set of pending commands, which `prepare` fills and `takeCommands` empties.
 * `controlRoutes` maps the action in the path to a call on one of the services. Its routes are
 * open, so they need no session and compare the token header themselves.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { failure } from '#contracts/errors'
import type { Accounts } from '#tools/local-cloud/account/accounts'
import type { Ledger } from '#tools/local-cloud/account/ledger'
import type { Jobs } from '#tools/local-cloud/generation/jobs'
import type { Prices } from '#tools/local-cloud/generation/prices'
import type { ReceivedOrder } from '#tools/local-cloud/generation/received-order'
import type { LibraryTroubles } from '#tools/local-cloud/library/troubles'
import type { Releases } from '#tools/local-cloud/updates/releases'
import { type Commands, commandsIn } from './commands.ts'
import { readInput, type Route } from './route.ts'
import type { State } from './state.ts'

export type Control = ReturnType<typeof createControl>

/** What tests may ask for behind the app's back. Only who can read the data directory knows the token. */
export function createControl(state: State) {
  // A stored token is used again after a restart. With a seed, `secret()` counts up at every call,
  // so drawing one only when none is stored also leaves later secrets as they were.
  const token = state.setting('controlToken') ?? state.secret()
  state.setting('controlToken', token)
  writeFileSync(join(state.directory, 'control-token'), token, { mode: 0o600 })
  // Each `prepare` replaces the whole set. Preparing `!busy` and then `!slow 8` leaves only
  // `slow`.
  let next: Commands = {}

  return {
    token,
    /** Those that became jobs since the service was started. */
    orders: [] as ReceivedOrder[],
    /** Steers the next generation as if its prompt had these lines. */
    prepare: (text: string) => (next = commandsIn(text)),
    // Taking also clears, so prepared commands steer one taker and the next gets an empty object.
    takeCommands() {
      const commands = next
      next = {}
      return commands
    },
  }
}

type Services = {
  control: Control
  accounts: Accounts
  ledger: Ledger
  jobs: Jobs
  library: LibraryTroubles
  prices: Prices
  releases: Releases
}

/**
 * Every field has a default, so an action gets along with just the fields it uses, and `{}` is
 * enough for `purge`.
 */
const input = z.object({
  email: z.string().default(''),
  to: z.string().default(''),
  text: z.string().default(''),
})

export function controlRoutes(services: Services): Route[] {
  const { control, accounts, ledger, jobs, library, prices, releases } = services
  const actions: Record<string, (values: z.infer<typeof input>) => unknown> = {
    next: ({ text }) => control.prepare(text),
    // The text is the signed change: "50" adds 50, "-5" takes 5 away, and an omitted text counts
    // as 0.
    credits: ({ email, text }) =>
      ledger.add(accounts.findOrRegister(email), { reason: '管理员调整', delta: Number(text) }),
    expire: ({ email }) => accounts.signOutEverywhere(accounts.findOrRegister(email)),
    switch: ({ email, to }) =>
      accounts.moveSessions(accounts.findOrRegister(email), accounts.findOrRegister(to)),
    libraryDown: ({ text }) => library.setDown(text),
    libraryBusy: ({ text }) => library.setBusy(Number(text)),
    release: () => library.publish(),
    reprice: () => prices.change(),
    purge: () => jobs.purge(new Date()),
    letGo: () => jobs.letGo(),
    update: ({ text }) => releases.publish(text),
    feedTrouble: ({ text }) => releases.setTrouble(text),
  }
  // The router takes the first row that matches, so `orders` must stand before `:action`. The
  // other way round, it would be looked up as an action and end in 404.
  return [
    {
      at: 'POST /control/orders',
      open: true,
      answer({ request }) {
        if (request.headers['x-control-token'] !== control.token) throw failure('请求的内容不存在', 404)
        return { orders: control.orders }
      },
    },
    {
      at: 'POST /control/:action',
      open: true,
      async answer({ request, params }) {
        const act = actions[params.action!]
        // A wrong token and an unknown action get the same 404 that the server gives for a path
        // without a route.
        if (request.headers['x-control-token'] !== control.token || !act)
          throw failure('请求的内容不存在', 404)
        // Awaiting lets a failed action reach the caller as an error. What the action returns is
        // dropped.
        await act(await readInput(request, input))
        return { ok: true }
      },
    },
  ]
}
