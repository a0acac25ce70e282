/*
 * Decides under which profile a child task runs, and with which tools, instructions, depth and
 * model. A new child goes through `delegation`, which checks the depth, picks a permitted profile,
 * has `agentPlan` build the plan and then adds the assigned model to its metadata. A stored
 * conversation goes through `restoreConversation`, which finds the profile's name in the metadata
 * and calls the same `agentPlan`, so one set of rules fixes the tools in both cases. Profiles are
 * asked for again at each call, and no state is kept here between calls.
 */
import type { AgentMetadata } from '#agent-core/durable/documents'
import type { DelegatedTask, DelegationPlan } from '#agent-core/durable/runtime-options'
import {
  DELEGATION_TOOLS,
  profileInstructions,
  UNINHERITED_TOOLS,
} from '#agent-core/prompts/delegation-texts'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { type AgentProfile, loadAgentProfiles, readModelAssignments } from './agent-profiles.ts'

const DEFAULT_AGENT = 'general'

const DEEPEST_DELEGATION = 4
const STORYBOARD_TEAM = 'storyboardTeam'

type NamedModel = { providerId: string; modelId: string }

/** `usableModels` are those that can be called now, the user's own before the app's. */
export function createDelegationPlans(userDirectory: string, usableModels: () => Promise<NamedModel[]>) {
  const profiles = async () => (await loadAgentProfiles({ userDirectory })).profiles

  /** Without one, a child keeps its parent's model. */
  async function assignedProfileModel({ name, model }: AgentProfile) {
    const assigned = (await readModelAssignments(userDirectory)).get(name)
    if (!assigned && !model) return
    // An assignment must match on provider and model, while a profile's own `model` matches on the
    // model ID alone, so the first provider in the list wins. An assigned model that is not usable
    // gives undefined, with no second try at the profile's own.
    const usable = (await usableModels()).find(({ providerId, modelId }) =>
      assigned ? providerId === assigned.providerId && modelId === assigned.modelId : modelId === model,
    )
    return usable && { providerId: usable.providerId, modelId: usable.modelId }
  }

  return {
    async delegation(
      { agent, team }: DelegatedTask,
      parent: AgentMetadata,
      tools: { parent: string[]; available: string[] },
    ): Promise<DelegationPlan> {
      // A parent without a depth counts as 0, so its child is at 1. A parent at 4 would give 5,
      // which is refused before profiles are loaded.
      const depth = (parent.delegationDepth ?? 0) + 1
      if (depth > DEEPEST_DELEGATION) throw failure(msg`子任务委派不能超过 ${DEEPEST_DELEGATION} 层`)
      const profile = delegationTarget(await profiles(), { caller: parent.agentProfile, agent, team })
      const plan = agentPlan(profile, { availableTools: tools.available, parentTools: tools.parent, depth })
      // The model is spread last, and spreading undefined adds no keys.
      return { ...plan, metadata: { ...plan.metadata, ...(await assignedProfileModel(profile)) } }
    },

    async restoreConversation(metadata: Partial<AgentMetadata>, availableTools: string[]) {
      const { agentProfile, teamName, teamMember, delegationDepth: depth = 1 } = metadata
      // An empty profile name also falls through to the team names. With neither, the result is
      // undefined and the conversation has no profile to restore.
      const name = agentProfile || legacyTeamProfile(teamName, teamMember)
      if (!name) return
      // No parent's tools are passed, so `availableTools` takes their place as the limit in
      // `agentPlan`.
      const { tools, instructions } = agentPlan(profileNamed(await profiles(), name), {
        availableTools,
        depth,
      })
      return { tools, instructions, metadata: { agentProfile: name } }
    },
  }
}

/** A sub-agent, the `caller`, may delegate only to those that its profile lists. */
function delegationTarget(
  profiles: AgentProfile[],
  { caller, agent, team }: { caller?: string; agent?: string; team?: string },
) {
  // A named agent wins over a team, and any team but the storyboard one leads to the default.
  const name = agent || (team === STORYBOARD_TEAM ? 'storyboard-director' : DEFAULT_AGENT)
  // A caller whose profile is no longer found is refused too, and the default agent must be listed
  // like the others.
  if (caller && !profiles.find(profile => profile.name === caller)?.agents.includes(name))
    throw failure(msg`当前子代理不能委派给 ${name}`, 403)
  return profileNamed(profiles, name)
}

function profileNamed(profiles: AgentProfile[], name: string) {
  const profile = profiles.find(known => known.name === name)
  if (!profile) throw failure(msg`没有名为 ${name} 的子代理`, 404)
  return profile
}

/** A child never has a tool that its parent lacks, but for those of reporting and delegating. */
export function agentPlan(
  { name, tools: listed, agents, instructions, thinking }: AgentProfile,
  {
    availableTools,
    parentTools = availableTools,
    depth,
  }: { availableTools: string[]; parentTools?: string[]; depth: number },
) {
  const isInheritable = (tool: string) => !UNINHERITED_TOOLS.includes(tool)
  // A profile without a list accepts all tools. With parent tools a, b and askUser, of which a and
  // askUser are available, only a is left.
  const inherited = parentTools.filter(
    tool => availableTools.includes(tool) && (listed?.includes(tool) ?? true) && isInheritable(tool),
  )
  const missing = listed?.filter(tool => !availableTools.includes(tool) && isInheritable(tool)) ?? []
  return {
    tools: [...new Set([...inherited, ...(agents.length ? DELEGATION_TOOLS : []), 'report'])],
    instructions: profileInstructions(name, agents, missing, instructions),
    metadata: { agentProfile: name, delegationDepth: depth, ...(thinking && { thinkingLevel: thinking }) },
  }
}

/** Conversations once named a team and a member in place of a profile. */
const legacyTeamProfile = (team?: string, member = '') =>
  team === STORYBOARD_TEAM && ['director', 'writer', 'reviewer'].includes(member)
    ? `storyboard-${member}`
    : undefined
