/*
 * Binds the page's sign-in calls to the services: flows for a sign-in under way, accounts for
 * stored ones, requests for usage. The handlers keep no state and pass the fields of a call on.
 */
import { modelSignInApi } from '#contracts/api/model-sign-in'
import type { Area } from '#runtime-core/http/routes'
import { pageRoutes } from '#runtime/api-routes'
import { routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** Sign-ins at the vendors of text models, and their accounts. */
export function createModelSignInArea({ modelSignIn, textProviders, renderer }: RuntimeServices): Area {
  const { flows, accounts, requests } = modelSignIn
  return {
    handle: routeTable(
      pageRoutes(modelSignInApi, {
        // The renderer's signal goes along as watcher, taken anew for each start.
        start: ({ provider, method, replaceKey }) =>
          modelSignIn.start(provider, { method, replaceKey, watcher: renderer.signal() }),
        poll: ({ requestId }) => flows.poll(requestId),
        input: ({ requestId, promptId, value }) => flows.input(requestId, promptId, value),
        cancel: ({ requestId }) => flows.cancel(requestId),
        accounts: async ({ provider }) => modelSignIn.list(provider, await textProviders.keys()),
        labelAccount: ({ providerKey, label }) => accounts.labelAccount(providerKey, label),
        // The keys that providers use are read at the time of the call, because an account still
        // in use must not be removed.
        removeAccount: async ({ providerKey }) =>
          accounts.removeAccount(providerKey, await textProviders.keys()),
        setDefaultAccount: ({ providerKey }) => accounts.setDefault(providerKey),
        readUsage: ({ providerKey }) => requests.usage(providerKey),
      }),
    ),
    // what one cloud account began must not end as another's
    accountChanged: () => flows.stop(),
  }
}
