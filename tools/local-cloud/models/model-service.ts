import type { IncomingMessage } from 'node:http'
import { createAiCompat } from '#tools/local-cloud/models/compat/ai-compat'
import type { TextMeter } from '#tools/local-cloud/models/compat/host-services'
import { ownTextModelById } from '#contracts/models/text-model-registry'
import { resolveRequestLocale, runWithLocale } from '#runtime-core/translation'
import type { Ledger } from '#tools/local-cloud/account/ledger'
import { type Route, sendJson } from '#tools/local-cloud/frame/route'
import { assertCredits, creditsPerAnswer } from '#tools/local-cloud/text/routes'
import { imageModels } from './image-models.ts'
import { textModels } from './text-models.ts'
import { videoModels } from './video-models.ts'

type Session = { role: 'user'; userId: string; request: IncomingMessage }

// the frame has checked the session's own token, which no other origin has
const helpers = { json: sendJson, sameOrigin() {} }

/** The lists of models and the app's own stream of text, served as the real service serves them. */
export function createModelService(ledger: Ledger) {
  const byId = <Model extends { modelId: string }>(models: Model[], id: string) =>
    models.find(({ modelId }) => modelId === id)
  const compat = createAiCompat<Session>({
    host: {
      // nothing is paused here, and every model is open to everybody
      management: { settings: () => ({}), user: () => undefined, costPolicy: id => byId(videoModels, id) },
      cloudServices: {
        publicTextCatalog: () => textModels,
        textChannelReady: () => true,
        textModelById: id => ownTextModelById(id),
        // the scripted models of this same service stand in for their vendors
        textSettings: (_id, { request }) => ({
          enabled: true,
          apiKey: 'session',
          baseUrl: `http://127.0.0.1:${request.socket.localPort}/api/imagine/desktop/model`,
        }),
        assertTextAccess: ({ userId }) => assertCredits(ledger, userId),
        assertTextIdentity() {}, // an account exists only once its address has been confirmed
        createTextMeter,
        publicModelCatalog: () => imageModels.map(model => ({ ...model, configured: true })),
        publicVideoCatalog: () => videoModels.map(model => ({ ...model, configured: true })),
        imageCreditsPerImage: ({ modelId }) => byId(imageModels, modelId)!.creditsPerImage,
        imageCreditsBySize: ({ modelId }) => byId(imageModels, modelId)!.creditsPerImageBySize,
        generationTimingResolver: () => id => byId([...imageModels, ...videoModels], id)?.typicalTiming,
      },
    },
  })

  const answer: Route['answer'] = async ({ request, response, url, account }) => {
    const session = { role: 'user', userId: account, request } as const
    const locale = resolveRequestLocale(request.headers['accept-language'])
    await runWithLocale(locale, () => compat.handle(request, response, session, url, helpers))
  }
  const paths = ['GET /api/ai/models', 'GET /api/ai/media/models', 'POST /api/ai/generate']
  return { routes: paths.map(at => ({ at, answer })), stop: compat.stop }
}

/** Asks in the caller's name; the scripted model charges for what it accepts. */
function createTextMeter({ request: { headers } }: Session): TextMeter {
  let charged = false
  return {
    async fetch(address, init) {
      const session = { cookie: headers.cookie ?? '', 'x-csrf-token': String(headers['x-csrf-token']) }
      const own = { ...session, origin: new URL(String(address)).origin, 'content-type': 'application/json' }
      const reply = await fetch(address, { ...init, headers: own })
      charged = reply.ok
      return reply
    },
    summary: () =>
      charged ? { status: 'settled', chargedPoints: creditsPerAnswer } : { status: 'released' },
  }
}
