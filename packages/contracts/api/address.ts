import type { Endpoint } from './endpoint.ts'

/** Where a request goes that isn't made by `ask`: a stream, an upload, or what an element of the page loads. */
export function addressOf<Input extends object>(
  endpoint: Endpoint<Input>,
  ...[input]: object extends Input ? [input?: Input] : [input: Input]
) {
  const { path, rest } = fillPath(endpoint.path, input)
  return withQuery(path, rest)
}

/** Puts values into the path where it names them, and gives those that are left. */
export function fillPath(pattern: string, input: object = {}) {
  const values = new Map<string, unknown>(Object.entries(input).filter(([, value]) => value !== undefined))
  const path = pattern.replaceAll(/:(\w+)/g, (_, name) => {
    const value = values.get(name)
    values.delete(name)
    return encodeURIComponent(String(value))
  })
  return { path, rest: Object.fromEntries(values) }
}

export function withQuery(path: string, values: object = {}) {
  const given = Object.entries(values).filter(([, value]) => value !== undefined)
  const query = new URLSearchParams(
    given.map(([name, value]) => [name, value === true ? '1' : String(value)]),
  )
  return query.size ? `${path}?${query}` : path
}
