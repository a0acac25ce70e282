import { WEBSITE } from '#renderer/page'
import type { CloudUser } from '#contracts/api/account'

/** Where credits are bought, for the signed-in account. */
export function topUpUrl(language: string, user?: CloudUser) {
  const query = new URLSearchParams({ lang: language })
  if (user?.cloudAccountKey) query.set('account', user.cloudAccountKey)
  return `${WEBSITE}/account/credits/?${query}`
}
