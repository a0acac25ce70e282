import type { JsonRecord } from '#contracts/json'
import type { Area } from '#runtime-core/routes'
import { createAgentApi } from '#runtime/agent/agent-api'
import { createPersonalization } from '#runtime/agent/personalization'
import { routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** The agent, and the documents in which the user tells it how to work. */
export function createAgentArea(services: RuntimeServices): Area {
  const personalization = createPersonalization(services)
  const agent = createAgentApi(services, personalization)
  services.projectHolders.add(agent)

  const documents = routeTable({
    'GET /api/imagine/personalization': ({ url }) => personalization.read(url.searchParams.get('document')),
    'POST /api/imagine/personalization': async ({ request, helpers }) => {
      const { document, content, revision } = (await helpers.readJson(request)) as JsonRecord
      const written = { content: String(content ?? ''), revision: revision ? String(revision) : null }
      return personalization.write(document, written)
    },
  })

  return { ...agent, handle: async (...call) => (await agent.handle(...call)) || documents(...call) }
}
