import type { Endpoint } from '#contracts/api/endpoint'
import { requestJson, type JsonRequest } from './request-json.ts'

type AskOptions = Pick<JsonRequest, 'signal' | 'work' | 'failed' | 'anyAccount'>
type Asked<Input> = object extends Input
  ? [input?: Input, options?: AskOptions]
  : [input: Input, options?: AskOptions]

/** Makes one of the requests in `contracts/api`. */
export async function ask<Input extends object, Output>(
  { method, path }: Endpoint<Input, Output>,
  ...[input, options]: Asked<Input>
) {
  const left = Object.entries(input ?? {}).filter(([, value]) => value !== undefined)
  const values = new Map<string, unknown>(left)
  const address = path.replaceAll(/:(\w+)/g, (_, name) => {
    const value = values.get(name)
    values.delete(name)
    return encodeURIComponent(String(value))
  })
  if (method === 'GET') {
    const query = new URLSearchParams(
      [...values].map(([name, value]) => [name, value === true ? '1' : String(value)]),
    )
    return (await requestJson(query.size ? `${address}?${query}` : address, options)) as Output
  }
  const body = input && JSON.stringify(Object.fromEntries(values))
  return (await requestJson(address, { ...options, method, body })) as Output
}
