/*
 * Builds a route that answers GET /api/imagine/config with one image model and one video model
 * written in place, and with the shared list of text models, whose first entry is the default.
 */
import type { Accounts } from '#tools/local-cloud/account/accounts'
import type { Route } from '#tools/local-cloud/frame/route'
import { textModels } from './text-models.ts'

export function configRoutes(accounts: Accounts): Route[] {
  return [
    {
      at: 'GET /api/imagine/config',
      open: true,
      answer: ({ request }) => ({
        desktop: { mediaProtocols: [1] },
        registrationEnabled: true,
        session: accounts.describe(request),
        models: [{ id: 'gpt-image-2', label: 'gpt-image-2' }],
        videoModels: [{ id: 'seedance-2.0', label: 'seedance-2.0' }],
        textModels,
        defaultTextModel: textModels[0]!.id,
        textEnabled: true,
      }),
    },
  ]
}
