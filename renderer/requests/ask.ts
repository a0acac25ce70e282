import { fillPath, withQuery } from '#contracts/api/address'
import type { Endpoint } from '#contracts/api/endpoint'
import { requestJson, type JsonRequest } from './request-json.ts'

type AskOptions = Pick<JsonRequest, 'signal' | 'work' | 'failed' | 'anyAccount' | 'headers'> & {
  /** Stands in the address, also beside a body. A `project` there takes the place of the page's own. */
  query?: Record<string, string | undefined>
}
type Asked<Input> = object extends Input
  ? [input?: Input, options?: AskOptions]
  : [input: Input, options?: AskOptions]

/** Makes one of the requests in `contracts/api`. */
export async function ask<Input extends object, Output>(
  { method, path: pattern }: Endpoint<Input, Output>,
  ...[input, { query, ...options } = {}]: Asked<Input>
) {
  const { path, rest } = fillPath(pattern, input)
  if (method === 'GET') return (await requestJson(withQuery(path, { ...rest, ...query }), options)) as Output
  const body = input && JSON.stringify(rest)
  return (await requestJson(withQuery(path, query), { ...options, method, body })) as Output
}
