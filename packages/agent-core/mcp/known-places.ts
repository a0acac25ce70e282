import { LRUCache } from 'lru-cache'

/** Where an outside agent's call works. The agent is told of it with the answer. */
export type CallPlace = {
  project: string
  /** The canvas on which it was, once a page has carried it out. */
  canvasId?: string | null
  /** The canvas that the agent believes to be in front. */
  knownCanvas?: string | null
  /** The agent doesn't know that this project is open. */
  isUnknown: boolean
  /** It believes another one to be. */
  isMistaken: boolean
}

/** What an agent knew when it made a call. `isStranger`: it was connected before the app started. */
type Belief = { project?: string; canvasId?: string | null; isStranger?: boolean }

/** What each agent was last told of project and canvas. The user may have opened others since, and no change is to land there unseen. */
export function createKnownPlaces() {
  const beliefs = new LRUCache<string, Belief>({ max: 200 })

  function beliefOf(agent: string) {
    const belief = beliefs.get(agent) ?? { isStranger: true }
    beliefs.set(agent, belief)
    return belief
  }

  return {
    /** An agent connects. One that can't be told from it keeps what it knows. */
    greet: (agent: string) => void (beliefOf(agent).isStranger = false),
    beliefOf,

    enter({ project: known, canvasId, isStranger }: Belief, project: string): CallPlace {
      const isSame = known === project
      return {
        project,
        knownCanvas: isSame ? canvasId : undefined,
        isUnknown: !isSame && (isStranger || known !== undefined),
        isMistaken: !isSame && known !== undefined,
      }
    },

    /**
     * Where an agent's own work leads, its calls that wait already follow. What an answer says besides counts for those
     * that it makes with that answer in hand; but not where it comes late, from a project that the agent has left.
     */
    leave(agent: string, belief: Belief, place: CallPlace, hasWorked: boolean) {
      const latest = beliefOf(agent)
      if (hasWorked) for (const each of [belief, latest]) learn(each, place)
      else if (place.isUnknown || (latest.project ?? place.project) === place.project)
        beliefs.set(agent, learn({ ...latest }, place))
    },
  }
}

const learn = (belief: Belief, { project, canvasId }: CallPlace) =>
  Object.assign(belief, {
    project,
    canvasId: canvasId ?? (belief.project === project ? belief.canvasId : undefined),
    isStranger: false,
  })
