/*
 * Turns a model choice into a registered model and gives it to a conversation. `resolve` names the
 * model by a digest, opens it when that name is new or its settings differ, and otherwise answers
 * from the map; `bind` resolves a conversation's choice and writes it in a commit. The hooks
 * handed over at opening enter the scope again for later requests, so a model opened earlier stays
 * subject to the scope's checks.
 */
import { hash } from 'node:crypto'
import { createModels, type ModelThinkingLevel } from '@earendil-works/pi-ai'
import { AgentDoc, configure, type ConversationId, type ModelRef } from '@earendil-works/pi-durable'
import type { ModelChoice } from '#agent-core/agent-services'
import type { AgentMetadata } from '#agent-core/durable/documents'
import { type DurableAgentRuntime, livingMetadata } from '#agent-core/durable/durable-runtime'
import { summarizeInPieces } from '#agent-core/durable/long-summaries'
import { background } from '#agent-core/durable/reading'
import type { Scope } from '#agent-core/durable/runtime-options'
import { OFFICIAL_PROVIDER_ID } from '#contracts/models/text-models'
import type { DurableAgentOptions } from './durable-options.ts'

export type ConversationModel = { ref: ModelRef; contextWindow: number }

export type ScopeModels = ReturnType<typeof createScopeModels>

/**
 * Depends on the order of the properties: equal settings listed in another order give another
 * digest.
 */
const digest = (value: unknown) => hash('sha256', JSON.stringify(value))

/** The text models of one scope. Each is registered once, and again when its settings have changed. */
export function createScopeModels({ resolveModel, beforeModelRequest }: DurableAgentOptions, scope: Scope) {
  const runtime = summarizeInPieces(createModels())
  const registered = new Map<string, { signature: string; model: ConversationModel }>()
  // Empty work is enough: entering the scope makes its checks.
  const assertScope = () => scope(() => {})

  async function resolve({ providerId, modelId, thinkingLevel }: ModelChoice) {
    const choice = { providerId: providerId || OFFICIAL_PROVIDER_ID, modelId, thinkingLevel }
    const { settings, open } = await resolveModel(choice)
    // The thinking level isn't part of the name, so two choices that differ only in it share a
    // provider as long as the base URL is the same. Twenty hex digits of the digest are kept.
    const provider = `quor-${digest([choice.providerId, modelId, settings.baseUrl]).slice(0, 20)}`
    const signature = digest(settings)
    if (registered.get(provider)?.signature !== signature) {
      const { model } = open({
        modelRuntime: runtime,
        runtimeProviderId: provider,
        beforeRequest: () => scope(() => beforeModelRequest(choice)),
        beforeDispatch: assertScope,
      })
      const { id, contextWindow } = model
      registered.set(provider, { signature, model: { ref: { provider, modelId: id }, contextWindow } })
    }
    return registered.get(provider)!.model
  }

  /** A child begins with its parent's model; its profile may have named another. */
  async function bind(host: DurableAgentRuntime, id: ConversationId, metadata: AgentMetadata) {
    const { model: had, thinkingLevel } = (await host.harness.snapshot(AgentDoc, id, background)) ?? {}
    const { ref, contextWindow } = await scope(() => resolve(metadata), metadata)
    // Comparing the provider also compares the model, as its id went into the digest.
    if (had?.provider === ref.provider && thinkingLevel === thinkingLevelOf(metadata)) return
    await host.commit(async tx => {
      const current = await livingMetadata(tx, id)
      // the user may have chosen one for it meanwhile
      if ((await tx.doc(AgentDoc, id)).model?.provider !== had?.provider) return
      // The model and its context window are written in one commit, so neither is stored without
      // the other.
      await configure(tx, id, { model: ref, thinkingLevel: thinkingLevelOf(metadata) })
      current.contextWindow = contextWindow
    })
  }

  return { runtime, resolve, bind }
}

/** `resolve` has checked it. */
export const thinkingLevelOf = ({ thinkingLevel }: ModelChoice) =>
  (thinkingLevel || 'off') as ModelThinkingLevel
