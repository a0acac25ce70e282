import { loginWithDeviceCode } from '#cloud-client/sign-in/flows/device-code-login'
import { loginWithLoopback } from '#cloud-client/sign-in/flows/loopback-login'
import type { ModelSignInProvider } from '#cloud-client/sign-in/sign-in-provider'
import type { OAuthProviderId } from '#contracts/models/text-models'
import { type SignInSettings, VENDOR_ORIGINS } from '#contracts/models/vendor-addresses'
import type { ModelFetch } from '#runtime-core/model-transport'
import { codexProvider } from './codex.ts'
import { copilotProvider } from './copilot.ts'
import { googleCodeAssistProvider } from './google.ts'
import { libraryVendor } from './library-vendor.ts'
import { workBuddyProvider } from './workbuddy.ts'

/** The vendors at which a user can sign in. */
export const modelOAuthProviders = (
  settings: SignInSettings,
  send: ModelFetch,
): Record<OAuthProviderId, () => Promise<ModelSignInProvider>> => ({
  'workbuddy-cn': async () => workBuddyProvider('workbuddy-cn', settings, send),
  'workbuddy-global': async () => workBuddyProvider('workbuddy-global', settings, send),
  codex: () => codexProvider(send),
  'google-gemini-cli': async () => googleCodeAssistProvider('gemini', settings, send),
  'google-antigravity': async () => googleCodeAssistProvider('antigravity', settings, send),
  anthropic: async () => ({
    ...(await libraryVendor('anthropic', `${VENDOR_ORIGINS.anthropic}/v1`, send)),
    login: callbacks => loginWithLoopback('anthropic', callbacks, send),
  }),
  'github-copilot': () => copilotProvider(send),
  'kimi-coding': () => libraryVendor('kimi-coding', `${VENDOR_ORIGINS.kimiCoding}/coding/v1`, send),
  xai: async () => ({
    ...(await libraryVendor('xai', `${VENDOR_ORIGINS.xai}/v1`, send)),
    login: callbacks => loginWithDeviceCode(callbacks, send),
  }),
})
