import { LRUCache } from 'lru-cache'

/** Where an outside agent's call works. The agent is told of it with the answer. */
export type CallPlace = {
  project: string
  /** The canvas on which it was, once a page has carried it out. */
  canvasId?: string | null
  /** The canvas that the agent believes to be in front. */
  knownCanvas?: string | null
  /** The agent believes that another project is open. */
  isUnknown: boolean
}

/** What each agent was last told of project and canvas. The user may have opened others since, and no change is to land there unseen. */
export function createKnownPlaces() {
  const known = new LRUCache<string, Pick<CallPlace, 'project' | 'canvasId'>>({ max: 200 })
  return {
    enter(agent: string, project: string): CallPlace {
      const last = known.get(agent)
      const isSame = last?.project === project
      return { project, knownCanvas: isSame ? last.canvasId : undefined, isUnknown: !!last && !isSame }
    },
    leave(agent: string, { project, knownCanvas, canvasId = knownCanvas }: CallPlace) {
      known.set(agent, { project, canvasId })
    },
  }
}
