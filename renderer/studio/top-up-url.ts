import type { CloudUser } from './session/cloud-session.ts'

/** The product's website; a build for another service names its own. */
const WEBSITE = import.meta.env.VITE_WEBSITE_ORIGIN || 'https://quorvex.example'

/** Where credits are bought, for the signed-in account. */
export function topUpUrl(language: string, user?: CloudUser) {
  const query = new URLSearchParams({ lang: language })
  if (user?.cloudAccountKey) query.set('account', user.cloudAccountKey)
  return `${WEBSITE}/account/credits/?${query}`
}
