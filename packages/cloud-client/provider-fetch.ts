import { failure, StatusError } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { webAddress } from '#contracts/web-address'
import { discardBody } from '#runtime-core/http/response-body'
import { createModelTransportFetch, type ModelFetch } from '#runtime-core/model-transport'
import { LOOPBACK } from './cloud-paths.ts'

/**
 * The fetch for the services that a user set up, on this machine and in its network too. A refusal comes back as an
 * answer that model clients report as it stands and don't try again.
 */
export function createProviderFetch(send: ModelFetch): typeof fetch {
  const transport = createModelTransportFetch(send)
  return async (input, init) => {
    try {
      const url = new URL(String(input)) // model clients give no Request
      if (!webAddress(url.href)) throw failure('供应商 API 地址无效')
      assertProviderRequestAllowed(url)
      const response = await transport(url, { ...init, redirect: 'manual' })
      if (response.status < 300 || response.status > 399) return response
      await discardBody(response)
      // the key would go to wherever the redirect leads
      throw failure('供应商 API 返回跳转，请在配置中填写最终 API 地址')
    } catch (error) {
      if (!(error instanceof StatusError) || error.status !== 422) throw error
      return Response.json(
        { error: { message: error.message } },
        { status: 422, headers: { 'x-should-retry': 'false' } },
      )
    }
  }
}

/** A test run with `KVT_MOCK_PROVIDERS` reaches nothing but mock services on this machine. */
function assertProviderRequestAllowed({ protocol, hostname, origin, pathname }: URL, env = process.env) {
  if (env.KVT_MOCK_PROVIDERS?.trim() !== '1') return
  if (protocol === 'http:' && LOOPBACK.includes(hostname)) return
  const target = origin + pathname
  throw failure(msg`测试模式下不允许访问真实上游：custom-text 请求目标 ${target} 不是显式本地 mock 地址`, 500)
}
