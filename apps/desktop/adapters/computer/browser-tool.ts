import { browserActionSchema, DIRECTIONS } from '#adapters/browser/browser-protocol'
import type { BrowserRuntime } from '#adapters/browser/browser-runtime'
import type { DeviceTool } from './device-tool.ts'
import { descriptions } from './tool-texts.ts'

const text = { type: 'string' }
const whole = { type: 'integer' }

/** Models take one flat object best; the runtime checks each action's own arguments. */
export function browserTool(
  cwd: string,
  owner: string,
  runtime: (signal: AbortSignal) => Promise<BrowserRuntime>,
): DeviceTool {
  return {
    name: 'browser',
    description: descriptions.browser,
    parameters: {
      type: 'object',
      properties: {
        action: { ...text, enum: browserActionSchema.options.map(({ shape }) => shape.action.value) },
        browserSessionId: text,
        visible: { type: 'boolean', description: descriptions.browserVisible },
        url: text,
        ref: text,
        text,
        key: text,
        tabId: text,
        direction: { ...text, enum: DIRECTIONS },
        amount: whole,
        offset: whole,
      },
      required: ['action'],
      additionalProperties: false,
    },
    execute: async (_callId, args, signal) => (await runtime(signal)).execute(cwd, owner, args, {}, signal),
  }
}
