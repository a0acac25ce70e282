import type { IncomingMessage } from 'node:http'
import { failure } from '#contracts/errors'

/** The headers that a real service reads. What the app forgets shows here, not at its users. */
const demands: [requests: RegExp, header: string, value: RegExp][] = [
  // models fetch references as they fetch any web address
  [/^\w+ \/api\/(ai|imagine)\/(?!reference$)/, 'origin', /^https?:\/\/[^/]+$/],
  [/^POST \/api\/(ai|imagine)\/(?!desktop\/references\/)/, 'content-type', /^application\/json\b/],
  [/^(POST|PUT) \/api\/imagine\/desktop\/references\//, 'content-type', /^(image|video|audio)\/[\w.+-]+$/],
  [/^POST \/api\/imagine\/desktop\/(generate|video)$/, 'x-workspace-project', /^default$/],
  [/^POST \/api\/(ai\/generate|imagine\/text)$/, 'x-quorvex-workspace', /^1$/],
]

export function assertComplete({ method, headers }: IncomingMessage, path: string) {
  const missing = demands.find(
    ([requests, header, value]) =>
      requests.test(`${method} ${path}`) && !value.test(String(headers[header] ?? '')),
  )
  if (missing) throw failure('请求内容无法识别', 400, { missing: missing[1] })
}
