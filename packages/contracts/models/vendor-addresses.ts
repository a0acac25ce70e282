// Every address to which a user's key or token may go by our choice. None is guessed: what isn't known is a setting.

export const VENDOR_ORIGINS = {
  anthropic: 'https://api.anthropic.com',
  bailing: 'https://api.ant-ling.com',
  chatGpt: 'https://chatgpt.com',
  copilot: 'https://api.individual.githubcopilot.com',
  deepSeek: 'https://api.deepseek.com',
  gemini: 'https://generativelanguage.googleapis.com',
  groq: 'https://api.groq.com',
  kimiCoding: 'https://api.kimi.com',
  miniMaxChina: 'https://api.minimaxi.com',
  miniMaxGlobal: 'https://api.minimax.io',
  moonshotChina: 'https://api.moonshot.cn',
  moonshotGlobal: 'https://api.moonshot.ai',
  nvidia: 'https://integrate.api.nvidia.com',
  openAi: 'https://api.openai.com',
  qwenTokenPlan: 'https://token-plan.maas.qianwenaiapi.com',
  xai: 'https://api.x.ai',
  zhipuChina: 'https://open.bigmodel.cn',
  zhipuGlobal: 'https://api.z.ai',
} as const

/** The domains below which a preset's address may lie. */
export const PRESET_API_DOMAINS = [...new Set(Object.values(VENDOR_ORIGINS).map(mainDomain))]

/** The last two labels of an origin's host. */
export function mainDomain(origin: string) {
  return new URL(origin).hostname.split('.').slice(-2).join('.')
}

/** The ids are those of the vendors' public clients, which have no secret. */
export const SIGN_IN_CLIENTS = {
  codex: {
    clientId: 'app_EMoamEEZ73f0CkXaXp7hrann',
    authorizeUrl: 'https://auth.openai.com/oauth/authorize',
    tokenUrl: 'https://auth.openai.com/oauth/token',
    /** Where in an access token its account is named. */
    accountClaim: 'https://api.openai.com/auth',
  },
  anthropic: {
    clientId: '9d1c250a-e61b-44d9-88ed-5944d1962f5e',
    authorizeUrl: 'https://claude.ai/oauth/authorize',
    tokenUrl: 'https://platform.claude.com/v1/oauth/token',
    /** By this beginning its client tells a token from an API key. */
    tokenPrefix: 'sk-ant-oat',
  },
  xai: {
    clientId: 'b1a00492-073a-47ea-816f-4c329264a828',
    deviceUrl: 'https://auth.x.ai/oauth2/device/code',
    tokenUrl: 'https://auth.x.ai/oauth2/token',
    pageOrigins: ['https://auth.x.ai', 'https://accounts.x.ai', 'https://x.ai'] as string[],
  },
  google: {
    authorizeUrl: 'https://accounts.google.com/o/oauth2/v2/auth',
    tokenUrl: 'https://oauth2.googleapis.com/token',
    scopeBase: 'https://www.googleapis.com/auth/',
  },
} as const

export type OAuthClient = { id: string; secret: string }

/** What four of the sign-ins need and the app doesn't bring; empty where it wasn't given. */
export type SignInSettings = ReturnType<typeof readSignInSettings>

export function readSignInSettings(env: Record<string, string | undefined> = {}) {
  const client = (id = '', secret = ''): OAuthClient => ({ id: id.trim(), secret: secret.trim() })
  return {
    googleOAuthClients: {
      gemini: client(env.QUOR_GEMINI_CLIENT_ID, env.QUOR_GEMINI_CLIENT_SECRET),
      antigravity: client(env.QUOR_ANTIGRAVITY_CLIENT_ID, env.QUOR_ANTIGRAVITY_CLIENT_SECRET),
    },
    codeAssistOrigin: secureOrigin(env.QUOR_CODE_ASSIST_ORIGIN),
    workBuddyOrigins: {
      'workbuddy-cn': secureOrigin(env.QUOR_WORKBUDDY_CN_ORIGIN),
      'workbuddy-global': secureOrigin(env.QUOR_WORKBUDDY_GLOBAL_ORIGIN),
    },
  }
}

function secureOrigin(text = '') {
  const url = URL.parse(text)
  return url?.protocol === 'https:' ? url.origin : ''
}

/** Where the vendors let their users sign in. */
export const signInPageOrigins = ({ workBuddyOrigins }: SignInSettings) => [
  'https://accounts.google.com',
  'https://auth.openai.com',
  'https://claude.ai',
  'https://platform.claude.com',
  'https://console.anthropic.com',
  'https://github.com',
  'https://auth.kimi.com',
  'https://www.kimi.com',
  'https://kimi.com',
  ...SIGN_IN_CLIENTS.xai.pageOrigins,
  ...Object.values(workBuddyOrigins).filter(Boolean),
]
