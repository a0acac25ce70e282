/*
 * Turns the provider, model and thinking level of a request into settings and an `open` function
 * that creates the model from them. Access is checked before any settings are looked up, and the
 * list of usable models follows the same split between the user's providers and the official one.
 */
import type { ModelChoice, ResolvedModel } from '#agent-core/agent-services'
import { failure } from '#contracts/errors'
import { OFFICIAL_PROVIDER_ID, THINKING_LEVELS } from '#contracts/models/text-models'
import { resolveTextThinking } from '#contracts/models/text-thinking'
import type { ToolServices } from '#runtime/services'

export type AgentModels = ReturnType<typeof createAgentModels>

/** From what a request names to a model that can be called. */
export function createAgentModels({ cloud, textModels, textProviders }: ToolServices) {
  // A choice without a provider counts as the official one, and so needs an account.
  const isOurs = ({ providerId }: ModelChoice) => !providerId || providerId === OFFICIAL_PROVIDER_ID

  /** The user's own providers need no account. */
  function assertTextAccess(choice: ModelChoice) {
    if (isOurs(choice) && !cloud.signedIn) throw failure('请先登录', 503)
  }

  /** A `shared` model serves many conversations, each of which names its own thinking level in every request. */
  async function resolveAgentModel(choice: ModelChoice, { shared = false } = {}): Promise<ResolvedModel> {
    const { providerId, modelId, thinkingLevel } = choice
    assertTextAccess(choice)
    if (!modelId) throw failure('请先选择模型')
    if (thinkingLevel && !THINKING_LEVELS.some(level => level === thinkingLevel))
      throw failure('思考深度参数无效')
    const found = await textModels.settings({ providerId, modelId })
    const entry = found.modelEntry
    const wanted = resolveTextThinking(entry, thinkingLevel)
    // A shared model starts from the level for `off`, so the level of the conversation that opened
    // it doesn't become the default of the others.
    const reasoningEffort = (shared ? resolveTextThinking(entry, 'off') : wanted) ?? entry.reasoningEffort
    const settings = { ...found, reasoningEffort }
    const { createAgentModel } = await import('#cloud-client/agent-model')
    return { settings, open: options => createAgentModel({ ...settings, ...options }) }
  }

  async function usableModels() {
    // Providers that can't be listed count as none, so the account's own models are still offered.
    const configured = (await textProviders.models().catch(() => [])).filter(model => model.configured)
    const ours = cloud.signedIn ? await textModels.own() : []
    return [...configured, ...ours.map(({ id }) => ({ providerId: OFFICIAL_PROVIDER_ID, modelId: id }))]
  }

  return { assertTextAccess, resolveAgentModel, usableModels }
}
