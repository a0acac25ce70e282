import type { Accounts } from '#tools/local-cloud/account/accounts'
import type { Route } from '#tools/local-cloud/frame/route'
import { digest } from '#tools/local-cloud/frame/state'
import { imageModels } from './image-models.ts'
import { textModels } from './text-models.ts'
import { videoModels } from './video-models.ts'

export function modelRoutes(accounts: Accounts): Route[] {
  const mediaList = { code: 200, message: 'ok', data: [...imageModels, ...videoModels] }
  const mediaTag = `"${digest(JSON.stringify(mediaList)).slice(0, 32)}"`

  return [
    {
      at: 'GET /api/imagine/config',
      open: true,
      answer: ({ request }) => ({
        desktop: { mediaProtocols: [1] },
        registrationEnabled: true,
        session: accounts.describe(request),
        models: imageModels.map(nameModel),
        videoModels: videoModels.map(nameModel),
        textModels,
        defaultTextModel: textModels[0]!.id,
        textEnabled: true,
      }),
    },
    {
      at: 'GET /api/ai/models',
      answer: () => ({
        code: 200,
        message: 'ok',
        data: textModels.map(({ id, label, protocol, contextWindow, maxOutputTokens, configured }) => ({
          providerId: 'quorvex',
          providerLabel: 'Quorvex',
          modelId: id,
          label,
          protocol,
          contextWindow,
          maxOutputTokens,
          configured,
        })),
      }),
    },
    {
      at: 'GET /api/ai/media/models',
      answer({ request, response }) {
        response.setHeader('etag', mediaTag)
        if (request.headers['if-none-match'] !== mediaTag) return mediaList
        response.writeHead(304).end()
      },
    },
  ]
}

const nameModel = ({ modelId, label }: { modelId: string; label: string }) => ({ id: modelId, label })
