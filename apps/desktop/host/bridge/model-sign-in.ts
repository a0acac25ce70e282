import { failure } from '#contracts/errors'
import { signInPageOrigins, type SignInSettings } from '#contracts/models/vendor-addresses'
import { webAddress } from '#contracts/web-address'

/** The address to open in the user's browser. The page may have nothing but a vendor's sign-in opened this way. */
export function modelSignInUrl(value: unknown, settings: SignInSettings) {
  const url = webAddress(String(value))
  if (!url || !signInPageOrigins(settings).includes(url.origin)) throw failure('登录失败', 403)
  return url.href
}
