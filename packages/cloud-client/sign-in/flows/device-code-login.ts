/*
 * Signs in without a browser redirect. The vendor gives a device code and a user code; the user
 * code goes out through `notify`, and the device code is then sent to the token address again and
 * again. The loop ends with a credential, at the deadline, on an abort or on a refusal.
 */
import { signInFailed } from '#cloud-client/sign-in/account'
import type { SignInCallbacks } from '#cloud-client/sign-in/sign-in-provider'
import { isPositive, isText, postTokenRequest, tokenCredential } from '#cloud-client/sign-in/vendor-reply'
import { SIGN_IN_CLIENTS } from '#contracts/models/vendor-addresses'
import { pause } from '#contracts/pause'
import { webAddress } from '#contracts/web-address'
import type { ModelFetch } from '#runtime-core/model-transport'

const { clientId: client_id, deviceUrl, tokenUrl, pageOrigins } = SIGN_IN_CLIENTS.xai
const scope = 'openid profile email offline_access grok-cli:access api:access'
const EXPIRY_MARGIN = 300_000

/** The sign-in at xAI: the user types a code on its page, while we ask whether they have. */
export async function loginWithDeviceCode({ signal, notify }: SignInCallbacks, send: ModelFetch) {
  const { ok, body: device } = await postTokenRequest(send, deviceUrl, { client_id, scope }, { signal })
  const { device_code, user_code: userCode, expires_in: expiresInSeconds } = device
  const page = webAddress(String(device.verification_uri_complete ?? device.verification_uri))
  if (!ok || !isText(device_code) || !isText(userCode) || !isPositive(expiresInSeconds)) throw signInFailed()
  // The user is sent to this page to type the code, so it has to be at one of the vendor's listed
  // origins.
  if (!page || !pageOrigins.includes(page.origin)) throw signInFailed()

  let intervalSeconds = isPositive(device.interval) ? Math.max(1, device.interval) : 5
  const deadline = Date.now() + expiresInSeconds * 1000
  notify({ type: 'device_code', userCode, verificationUri: page.href, intervalSeconds, expiresInSeconds })

  const fields = { grant_type: 'urn:ietf:params:oauth:grant-type:device_code', client_id, device_code }
  for (;;) {
    // The last wait is cut to the time left. With 12 seconds and an interval of 5, it asks after
    // about 5 and 10, then waits 2 more and fails without asking.
    await pause(Math.min(intervalSeconds * 1000, deadline - Date.now()), signal)
    if (Date.now() >= deadline) throw signInFailed()
    const { ok: granted, body } = await postTokenRequest(send, tokenUrl, fields, { signal })
    if (granted) return tokenCredential({ ...body, expires_in: body.expires_in ?? 3600 }, EXPIRY_MARGIN)
    // The slower pace lasts for later rounds: 5 becomes 10, or 12 if the vendor names 12.
    if (body.error === 'slow_down')
      intervalSeconds = Math.max(intervalSeconds + 5, isPositive(body.interval) ? body.interval : 0)
    else if (body.error !== 'authorization_pending') throw signInFailed()
  }
}
