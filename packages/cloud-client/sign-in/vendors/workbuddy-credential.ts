import { signInFailed } from '#cloud-client/sign-in/account'
import type { OAuthCredential } from '#cloud-client/sign-in/sign-in-provider'
import { isPositive, isText, tokenClaims } from '#cloud-client/sign-in/vendor-reply'
import type { JsonRecord } from '#contracts/json'
import { mainDomain } from '#contracts/models/vendor-addresses'

export type WorkBuddyRegion = 'workbuddy-cn' | 'workbuddy-global'

/** The credential in the service's token data. An account of the other region is refused. */
export function workBuddyCredential(
  data: JsonRecord,
  {
    region,
    globalOrigin,
    previous,
  }: { region: WorkBuddyRegion; globalOrigin: string; previous?: OAuthCredential },
): OAuthCredential {
  const access = data.accessToken ?? data.access_token
  const refresh = data.refreshToken ?? data.refresh_token ?? previous?.refresh ?? ''
  if (!isText(access) || typeof refresh !== 'string') throw signInFailed()
  const domain = String(data.domain ?? previous?.domain ?? '')
    .trim()
    .toLowerCase()
  const isGlobal = globalOrigin !== '' && `.${domain}`.endsWith(`.${mainDomain(globalOrigin)}`)
  if (domain && isGlobal !== (region === 'workbuddy-global')) throw signInFailed()
  return { ...previous, type: 'oauth', access, refresh, expires: expiryOf(data, access), region, domain }
}

/** The service tells it in one of three ways, and a time in seconds or in milliseconds. */
function expiryOf(data: JsonRecord, access: string) {
  const now = Date.now()
  const named = Number(data.expiresAt ?? data.expireTime)
  const times = [named > 1e12 ? named : named * 1000, Number(tokenClaims(access).exp) * 1000]
  const seconds = Number(data.expiresIn ?? data.expires_in)
  return times.find(time => isPositive(time - now)) ?? now + (isPositive(seconds) ? seconds : 3600) * 1000
}

export function workBuddyIdentityHeaders({ access, uid, enterpriseId, domain }: OAuthCredential) {
  const either = (name: string, value: unknown, absent: string) =>
    value ? { [name]: String(value) } : { [absent]: 'true' }
  return {
    authorization: `Bearer ${access}`,
    ...either('X-User-Id', uid, 'X-No-User-Id'),
    ...either('X-Enterprise-Id', enterpriseId, 'X-No-Enterprise-Id'),
    ...either('X-Domain', domain, 'X-No-Department-Info'),
  }
}
