import type { JsonRecord } from '#contracts/json'

/**
 * One request between the page and its server. The page makes it by `ask(entry, input)`, the server answers it in a row
 * of the same name, and both are typed by the entry.
 */
export type Endpoint<Input extends object = object, Output = unknown> = {
  method: Method
  /** Parts of it, such as `:id`, are taken from the input. The rest of that is the query of a GET, else the body. */
  path: ApiPath
  /** What the server takes from whatever arrives; nothing where the request says nothing. */
  read?: (given: JsonRecord) => Input
  /** Only a type: no entry has it. */
  output?: Output
}

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
type ApiPath = `/api/${string}`

/** How each value of an input is read. A value of another type reads as an empty one, which the subject then refuses. */
type Fields = Record<string, (value: unknown) => unknown>
type Values<F extends Fields> = { [Name in keyof F]: ReturnType<F[Name]> }
type OptionalName<V> = { [Name in keyof V]: undefined extends V[Name] ? Name : never }[keyof V]
type InputOf<V> = Omit<V, OptionalName<V>> & Partial<Pick<V, OptionalName<V>>>

const endpoint =
  (method: Method) =>
  <F extends Fields = Record<never, never>>(path: ApiPath, fields?: F) => ({
    gives: <Output>(): Endpoint<InputOf<Values<F>>, Output> => ({
      method,
      path,
      read: fields && (given => readFields(fields, given) as InputOf<Values<F>>),
    }),
    /** For a record that the subject itself reads, member by member. */
    takes: <Input extends object>() => ({
      gives: <Output>(): Endpoint<Input, Output> => ({ method, path, read: given => given as Input }),
    }),
  })

/** Rows for the entries of a table, by the methods and paths that they answer. */
export const byRoute = <Api extends Record<string, Endpoint>, Row>(api: Api, row: (name: keyof Api) => Row) =>
  Object.fromEntries(
    Object.entries(api).map(([name, { method, path }]) => [`${method} ${path}`, row(name)]),
  ) as Record<string, Row>

const readFields = (fields: Fields, given: JsonRecord) =>
  Object.fromEntries(Object.entries(fields).map(([name, read]) => [name, read(given[name])]))

export const get = endpoint('GET')
export const post = endpoint('POST')
export const put = endpoint('PUT')
export const patch = endpoint('PATCH')
export const remove = endpoint('DELETE')

export const text = (value: unknown) => (typeof value === 'string' ? value : '')
export const optionalText = (value: unknown) => (typeof value === 'string' ? value : undefined)
/** In a query, "1" stands for true. */
export const flag = (value: unknown): boolean | undefined => value === true || value === '1'
