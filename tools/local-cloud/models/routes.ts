/*
 * Builds the route for GET /api/imagine/config, whose answer joins the session, as the accounts
 * describe it, with the models on offer. Image and video models are cut down to an id and a label,
 * while the text models go out whole, with the first one as the default.
 */
import { DESKTOP_MEDIA_CAPABILITIES } from '#contracts/generation/media-delivery'
import type { Accounts } from '#tools/local-cloud/account/accounts'
import type { Route } from '#tools/local-cloud/frame/route'
import { imageModels } from './image-models.ts'
import { textModels } from './text-models.ts'
import { videoModels } from './video-models.ts'

export function modelRoutes(accounts: Accounts): Route[] {
  return [
    {
      at: 'GET /api/imagine/config',
      open: true,
      answer: ({ request }) => ({
        desktop: DESKTOP_MEDIA_CAPABILITIES,
        registrationEnabled: true,
        session: accounts.describe(request),
        models: imageModels.map(nameModel),
        videoModels: videoModels.map(nameModel),
        textModels,
        defaultTextModel: textModels[0]!.id,
        textEnabled: true,
      }),
    },
  ]
}

const nameModel = ({ modelId, label }: { modelId: string; label: string }) => ({ id: modelId, label })
