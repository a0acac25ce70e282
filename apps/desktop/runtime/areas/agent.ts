/*
 * Joins two handlers into one area. The agent's API is offered a request first, and the document
 * routes get it only if the agent did not take it; both work on the same personalization object.
 */
import { personalizationApi } from '#contracts/api/personalization'
import type { Area } from '#runtime-core/http/routes'
import { createAgentApi } from '#runtime/agent/agent-api'
import { createPersonalization } from '#runtime/agent/personalization'
import { apiRoutes } from '#runtime/api-routes'
import { routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** The agent, and the documents in which the user tells it how to work. */
export function createAgentArea(services: RuntimeServices): Area {
  const personalization = createPersonalization(services)
  const agent = createAgentApi(services, personalization)
  services.projectHolders.add(agent)

  const documents = routeTable(
    apiRoutes(personalizationApi, {
      read: ({ document }) => personalization.read(document),
      // A missing revision reaches write as null, whichever falsy form it came in.
      write: ({ document, content, revision }) =>
        personalization.write(document, { content, revision: revision || null }),
    }),
  )

  // The spread comes first, so this handle replaces the agent's own while its other members stay.
  return { ...agent, handle: async (...call) => (await agent.handle(...call)) || documents(...call) }
}
