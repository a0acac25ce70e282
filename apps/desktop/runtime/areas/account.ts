import { randomUUID } from 'node:crypto'
import { pipeline } from 'node:stream/promises'
import type { CloudGateway, CloudSession } from '#cloud-client/cloud-gateway'
import { accountApi, accountChangesApi, cloudAccountApi, signInApi } from '#contracts/api/account'
import { feedbackApi, feedbackFilesApi } from '#contracts/api/feedback'
import { serviceApi } from '#contracts/api/service'
import { failure, statusOf } from '#contracts/errors'
import { outlivePage } from '#runtime-core/http/outlive-page'
import { bodyStream } from '#runtime-core/http/response-body'
import type { Area, RouteHandler } from '#runtime-core/http/routes'
import { isTransientModelFailure } from '#runtime-core/model-transport'
import { apiRoutes, passedOn } from '#runtime/api-routes'
import { type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** Feedback carries up to four pictures of 4 MiB, in Base64. */
const FEEDBACK_BYTES = 24 * 1024 * 1024

/** Sign-in, the account's data at the cloud service, and the service's configuration. */
export function createAccountArea({ cloud }: RuntimeServices): Area {
  const nobody = { csrf: randomUUID(), role: 'user', user: { id: 'local' } }
  const present = () => cloud.session ?? nobody
  const signIn = (operation: 'login' | 'loginWithEmailCode' | 'resetPassword') => async (call: RouteCall) => {
    await cloud[operation](await call.helpers.readJson(call.request))
    return { ok: true }
  }
  const signOut = async () => {
    await cloud.logout()
    return { ok: true }
  }
  const forward = (call: RouteCall) => forwardJson(cloud, call)
  /** Before a sign-in, the service tells these to anybody. */
  const forwardPublic = (call: RouteCall) => forwardJson(cloud, call, { anonymous: !cloud.signedIn })

  return {
    handle: nameLostConnection(
      routeTable({
        ...apiRoutes(accountApi, {
          status() {
            // the page asks every half minute, and reads the next time what the cloud tells now: points above all
            cloud.refresh().catch(() => {})
            return { cloud: cloud.view() }
          },
          async session({ fresh }) {
            if (fresh && cloud.account && !(await cloud.refresh()))
              throw failure('登录已过期，请重新登录', 401)
            return { session: present() }
          },
        }),
        ...passedOn(accountChangesApi, {
          signOut,
          rename: call => forwardSession(cloud, call, false),
          // the cloud has given a new token: work under the old one can't go on
          changePassword: call => forwardSession(cloud, call, true),
        }),
        ...passedOn(cloudAccountApi, forward),
        ...passedOn(feedbackApi, forward),

        ...passedOn(signInApi, {
          sendCode: forwardPublic,
          withCode: signIn('loginWithEmailCode'),
          withPassword: signIn('login'),
          withNewPassword: signIn('resetPassword'),
          signOut,
        }),
        ...passedOn(serviceApi, {
          config: async call => ({ ...((await forwardPublic(call)) as object), session: cloud.session }),
          announcements: forwardPublic,
        }),
        'GET /api/imagine/email/config': forwardPublic,
        'GET /api/imagine/error-explanation': forward,
        ...passedOn(feedbackFilesApi, call => forwardFile(cloud, call)),
      }),
    ),
  }
}

/** Only the user can mend their connection, so they are told of it. */
function nameLostConnection(handle: RouteHandler): RouteHandler {
  return outlivePage((...call) =>
    handle(...call).catch(error => {
      if (error.status || !isTransientModelFailure(error)) throw error
      throw failure('暂时连接不上Quorvex，请检查网络后重试', 503, { cause: error })
    }),
  )
}

async function forwardJson(
  cloud: CloudGateway,
  { request, url, helpers }: RouteCall,
  { anonymous = false } = {},
) {
  const { method = 'GET' } = request
  const body = method === 'POST' ? await helpers.readJson(request, FEEDBACK_BYTES) : undefined
  const isSame = cloud.watchAccount()
  try {
    return await cloud.json(url.pathname + url.search, { method, body, anonymous })
  } catch (error) {
    if (isSame() || statusOf(error)) throw error
    throw failure('账号已切换，这次结果已忽略', 409, { cause: error })
  }
}

/** The reply holds the account's newer record, which counts from now on. */
async function forwardSession(cloud: CloudGateway, call: RouteCall, tokenChanged: boolean) {
  const revision = cloud.authRevision
  const reply = (await forwardJson(cloud, call)) as { session?: CloudSession }
  await cloud.updateSession(reply.session, revision, tokenChanged)
  return reply
}

async function forwardFile(cloud: CloudGateway, { response, url }: RouteCall) {
  const revision = cloud.authRevision
  const file = await cloud.request(url.pathname)
  if (!file.ok || !file.body) return cloud.responseJson(file, revision)
  const type = file.headers.get('content-type') ?? ''
  response.writeHead(200, {
    // a stranger's file never runs as a page of ours
    'content-type': /^image\/(png|jpeg|webp|gif)$/.test(type) ? type : 'application/octet-stream',
    'x-content-type-options': 'nosniff',
    'cache-control': 'private, max-age=3600',
  })
  await pipeline(bodyStream(file), response)
}
