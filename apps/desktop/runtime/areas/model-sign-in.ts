import type { JsonRecord } from '#contracts/json'
import type { Area } from '#runtime-core/routes'
import { assertWorkspaceRequest } from '#runtime-core/workspace-request'
import { type Route, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** Gives a member of the request's body; empty where that is no text. */
type Field = (name: string) => string

/** Sign-ins at the vendors of text models, and their accounts. */
export function createModelSignInArea({ modelSignIn, textProviders, renderer }: RuntimeServices): Area {
  const { flows, accounts, requests } = modelSignIn
  return {
    handle: routeTable({
      'POST /api/desktop/model-oauth/start': step(field =>
        modelSignIn.start(field('provider'), {
          method: field('method') || undefined,
          replaceKey: field('replaceKey'),
          watcher: renderer.signal(),
        }),
      ),
      'POST /api/desktop/model-oauth/poll': step(field => flows.poll(field('requestId'))),
      'POST /api/desktop/model-oauth/input': step(field =>
        flows.input(field('requestId'), field('promptId'), field('value')),
      ),
      'POST /api/desktop/model-oauth/cancel': step(field => flows.cancel(field('requestId'))),
      'POST /api/desktop/model-oauth/accounts': step(async field =>
        modelSignIn.list(field('provider'), await textProviders.keys()),
      ),
      'POST /api/desktop/model-oauth/label-account': step(field =>
        accounts.labelAccount(field('providerKey'), field('label')),
      ),
      'POST /api/desktop/model-oauth/remove-account': step(async field =>
        accounts.removeAccount(field('providerKey'), await textProviders.keys()),
      ),
      'POST /api/desktop/model-oauth/default-account': step(field =>
        accounts.setDefault(field('providerKey')),
      ),
      'POST /api/desktop/model-oauth/account-usage': step(field => requests.usage(field('providerKey'))),
    }),
    // what one cloud account began must not end as another's
    accountChanged: () => flows.stop(),
  }
}

const step =
  (work: (field: Field) => unknown): Route =>
  async ({ request, helpers }) => {
    assertWorkspaceRequest(request, helpers)
    const body = (await helpers.readJson(request)) as JsonRecord
    const reply = await work(name => (typeof body[name] === 'string' ? body[name] : ''))
    return { ok: true, ...(reply as object | undefined) }
  }
