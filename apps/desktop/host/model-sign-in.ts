import { failure } from '#contracts/errors'

/** Where the vendors of models let their users sign in. The page may have nothing else opened this way. */
const signInOrigins = new Set([
  'https://accounts.google.com',
  'https://auth.openai.com',
  'https://claude.ai',
  'https://platform.claude.com',
  'https://console.anthropic.com',
  'https://github.com',
  'https://auth.kimi.com',
  'https://www.kimi.com',
  'https://kimi.com',
  'https://auth.x.ai',
  'https://accounts.x.ai',
  'https://x.ai',
])

/** The address to open in the user's browser. */
export function modelSignInUrl(value: unknown) {
  const url = URL.parse(String(value))
  if (!url || !signInOrigins.has(url.origin) || url.username || url.password) throw failure('登录失败', 403)
  return url.href
}
