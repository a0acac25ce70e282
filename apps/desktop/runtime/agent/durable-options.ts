/*
 * Builds the options object that durable conversations run on, out of the desktop's services and
 * the agent's models and personalization. Some entries are fixed when it is built, such as the
 * directories and the tool factories. Others are callbacks that read the account, the device or
 * the stored pictures at the moment a conversation asks for them.
 */
import { join } from 'node:path'
import { createDelegationPlans } from '#agent-core/profiles/delegation-plans'
import { renderChatMessage } from '#agent-core/prompts/chat-message-text'
import { readDeviceContext } from '#agent-core/prompts/device-context'
import { durablePrompt } from '#agent-core/prompts/system-prompts'
import type { DurableAgentOptions } from '#agent-core/scopes/durable-options'
import { withPictures } from '#media-core/agent-tools/stored-pictures'
import { includeUserImages } from '#media-core/agent-tools/user-images'
import type { ToolServices } from '#runtime/services'
import { workspaceOwner } from '#runtime/workspace-owner'
import type { AgentModels } from './agent-models.ts'
import type { Personalization } from './personalization.ts'
import { createCanvasTools, createTurnTools, mediaSource } from './turn-tools.ts'

type AgentParts = Pick<DurableAgentOptions, 'conversationFiles' | 'canvasControl'> & {
  models: AgentModels
  personalization: Personalization
}

/** Ties durable conversations to this desktop: its account, projects, models, tools and device. */
export function durableOptions(
  services: ToolServices,
  { models, personalization, ...parts }: AgentParts,
): DurableAgentOptions {
  const {
    cloud,
    store,
    computer,
    options: { directory },
  } = services
  return {
    ...parts,
    ...createCanvasTools(services),
    ...createDelegationPlans(join(directory, 'agent-profiles'), models.usableModels),
    directory: join(directory, 'agent-conversations'),
    // Read at call time, so a change of account is seen without building the options again.
    identity: () => cloud.account,
    workspaceOwner: () => workspaceOwner(cloud),
    assertProject: project => store.project(project),
    createTools: createTurnTools(services),
    resolveModel: choice => models.resolveAgentModel(choice, { shared: true }),
    beforeModelRequest: models.assertTextAccess,

    // Texts and device state are read anew on every call; of `parentId` just its presence counts,
    // which marks a child conversation.
    async instructions({ memoryEnabled, canvasId, parentId }, tools) {
      const texts = await personalization.promptTexts(memoryEnabled)
      const device = await readDeviceContext(computer.status(), join(directory, 'agent-runtime'))
      return durablePrompt(texts, { canvasId, isChild: Boolean(parentId), tools, device })
    },
    contextualInput: (message, signal) =>
      includeUserImages(renderChatMessage(message), message, mediaSource(services, signal)),
    // `signal` goes to the media source, and what remains of the second argument describes the
    // model.
    withPictures: (messages, { signal, ...model }) =>
      withPictures(messages, mediaSource(services, signal), model),

    executionScope: computer.scope,
    // `||` lets an empty directory fall back to the computer's current one, just like a missing
    // parent.
    conversationDefaults: parent => ({
      localDirectory: parent?.localDirectory || computer.status().directory,
    }),
    // The conversation's file serves as the session id under which the computer knows the owner.
    conversationRemoved: ({ file, localDirectory }) =>
      computer.closeOwner({ sessionId: file, localDirectory }),
  }
}
