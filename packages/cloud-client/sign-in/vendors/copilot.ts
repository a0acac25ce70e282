import { type CatalogueModel, officialOAuthModels } from '#cloud-client/sign-in/catalogue'
import type { ModelSignInProvider } from '#cloud-client/sign-in/sign-in-provider'
import { jsonRecord } from '#cloud-client/sign-in/vendor-reply'
import { recordOf, type JsonRecord } from '#contracts/json'
import { VENDOR_ORIGINS } from '#contracts/models/vendor-addresses'
import type { ModelFetch } from '#runtime-core/model-transport'
import { libraryVendor } from './library-vendor.ts'

const CLIENT_HEADERS = ['user-agent', 'editor-version', 'editor-plugin-version', 'copilot-integration-id']
const IMAGE_TYPES: unknown[] = ['image', 'image_url', 'input_image']

export async function copilotProvider(send: ModelFetch): Promise<ModelSignInProvider> {
  const catalogue = await officialOAuthModels('github-copilot')
  return {
    ...(await libraryVendor('github-copilot', VENDOR_ORIGINS.copilot, send)),
    send(url, init) {
      for (const [name, value] of Object.entries(copilotHeaders(jsonRecord(init.body), catalogue)))
        init.headers.set(name, value)
      return send(url, init)
    },
  }
}

/** Copilot wants to know its client, whether the user or an agent asks (it charges by that), and of pictures. */
export function copilotHeaders({ model, messages, input }: JsonRecord, catalogue: readonly CatalogueModel[]) {
  const { headers = {} } = catalogue.find(({ id }) => id === model) ?? catalogue[0] ?? {}
  const conversation = [messages, input].find(Array.isArray) ?? []
  const { role, type, content } = recordOf(conversation.at(-1))
  const byAgent =
    role === 'tool' ||
    role === 'assistant' ||
    type === 'function_call_output' ||
    (Array.isArray(content) && content.some(part => recordOf(part).type === 'tool_result'))
  return {
    ...Object.fromEntries(
      Object.entries(headers).filter(([name, value]) => value && CLIENT_HEADERS.includes(name.toLowerCase())),
    ),
    'x-initiator': byAgent ? 'agent' : 'user',
    ...(holdsImage(conversation) && { 'copilot-vision-request': 'true' }),
  }
}

const holdsImage = (value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (IMAGE_TYPES.includes(recordOf(value).type) || Object.values(value).some(holdsImage))
