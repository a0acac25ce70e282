import type { LookupAddress } from 'node:dns'
import { lookup } from 'node:dns/promises'
import { BlockList, type LookupFunction, isIP } from 'node:net'
import { Readable, pipeline } from 'node:stream'
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib'
import { failure } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'
import { discardBody } from './http/response-body.ts'

export type PublicAddressOptions = {
  signal?: AbortSignal
  lookupImpl?: (host: string, options: { all: true }) => Promise<LookupAddress[]>
  /** Text of the refusal. */
  denied?: string
  /** Text for a name that can't be looked up. */
  unresolved?: string
  /** For developers who serve files from their own machine. */
  allowPrivate?: boolean
}

export type PinnedFetchOptions = {
  signal?: AbortSignal
  headers?: HeadersInit
  method?: string
  body?: string | Uint8Array<ArrayBuffer> | ReadableStream<Uint8Array>
  /** Accept an answer that holds only a part of the file. */
  allowPartial?: boolean
  /** Does the request in place of our own connection, which then isn't pinned. */
  fetchImpl?: typeof fetch
}

const privateNames = /^$|(^|\.)localhost$|\.(local|internal)$/

const privateIpv4 = new BlockList()
for (const range of [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
]) {
  const [network = '', prefix] = range.split('/')
  privateIpv4.addSubnet(network, Number(prefix))
}

const globalIpv6 = new BlockList()
globalIpv6.addSubnet('2000::', 3, 'ipv6')
const documentationIpv6 = new BlockList()
documentationIpv6.addSubnet('2001:db8::', 32, 'ipv6')

/** Whether a host must not be fetched on behalf of a user or a model. Names still have to be looked up. */
export function privateHost(host: string) {
  const name = host
    .toLowerCase()
    .replace(/^\[|\]$/g, '')
    .replace(/\.$/, '')
  if (privateNames.test(name)) return true
  if (isIP(name) === 4) return privateIpv4.check(name)
  if (isIP(name) === 6) return !globalIpv6.check(name, 'ipv6') || documentationIpv6.check(name, 'ipv6')
  return name.includes(':')
}

/** The addresses of a host, all of them public, or a refusal. Connect only to these: the next lookup may lie. */
export async function publicAddresses(
  host: string,
  {
    signal,
    lookupImpl = lookup,
    denied = '这个地址不允许抓取',
    unresolved = '这个地址无法解析，已中止抓取',
    allowPrivate = false,
  }: PublicAddressOptions = {},
): Promise<LookupAddress[]> {
  signal?.throwIfAborted()
  const isDenied = (name: string) => !allowPrivate && privateHost(name)
  if (isDenied(host)) throw failure(denied, 422)
  let addresses: LookupAddress[]
  try {
    addresses = await untilAborted(lookupImpl(host.replace(/^\[|\]$/g, ''), { all: true }), signal)
  } catch (cause) {
    signal?.throwIfAborted()
    throw failure(unresolved, 422, { cause })
  }
  if (!addresses.length || addresses.some(({ address }) => isDenied(address))) throw failure(denied, 422)
  return addresses
}

export const isRedirect = (status: number) => [301, 302, 303, 307, 308].includes(status)

/** Fetches an address over a connection to one of `addresses`. Redirects are returned, never followed. */
export async function fetchPinnedResponse(
  address: URL,
  addresses: LookupAddress[],
  options: PinnedFetchOptions = {},
): Promise<Response> {
  const { signal, headers, method = 'GET', body, allowPartial = false, fetchImpl } = options
  signal?.throwIfAborted()
  const response =
    fetchImpl && fetchImpl !== fetch
      ? await fetchImpl(address, {
          redirect: 'manual',
          signal,
          headers,
          method,
          ...(body !== undefined && { body, duplex: 'half' }),
        } as RequestInit)
      : await fetchDirectly(address, addresses, options)
  if (response.status === 206 && !allowPartial) {
    await discardBody(response)
    throw failure('在线服务只返回了部分内容，已中止读取', 502)
  }
  return response
}

const WITHOUT_BODY = [204, 205, 304]

async function fetchDirectly(
  address: URL,
  addresses: LookupAddress[],
  { signal, headers, method = 'GET', body }: PinnedFetchOptions,
) {
  const { Agent, request } = await import('undici') // only now, since the window opens the sooner without it
  const agent = new Agent({ connect: { lookup: pinnedLookup(addresses) }, pipelining: 0 })
  const sent = new Headers({ accept: '*/*', 'accept-encoding': 'identity' })
  new Headers(headers).forEach((value, name) => sent.set(name, value))
  const answer = await request(address, {
    dispatcher: agent,
    signal,
    method,
    headers: Object.fromEntries(sent),
    body: body instanceof ReadableStream ? Readable.fromWeb(body as never) : body,
  }).finally(() => void agent.close()) // closes once the body has been read

  const status = answer.statusCode
  const received = new Headers()
  for (const [name, value] of Object.entries(answer.headers))
    received.set(name, [value ?? ''].flat().join(', '))

  try {
    if (status < 200 || status > 599) throw failure('下载服务返回了无效的 HTTP 状态', 502)
    if (WITHOUT_BODY.includes(status)) {
      answer.body.destroy()
      return new Response(null, { status, headers: received })
    }
    const content = isRedirect(status) ? answer.body : decoded(answer.body, status, received)
    return new Response(Readable.toWeb(content) as ReadableStream<Uint8Array>, { status, headers: received })
  } catch (error) {
    answer.body.on('error', () => undefined).destroy()
    throw error
  }
}

/** Answers every lookup of a connection from the list that was checked. */
function pinnedLookup(addresses: LookupAddress[]): LookupFunction {
  const single = addresses.find(({ family }) => family === 4) ?? addresses[0]
  return (_host, { all }, callback) => {
    if (!single) callback(new Error('No address to connect to'), '')
    else if (all) callback(null, addresses)
    else callback(null, single.address, single.family)
  }
}

const decoders: Record<string, () => NodeJS.ReadWriteStream> = {
  gzip: createGunzip,
  'x-gzip': createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
}
const MAX_CODINGS = 5

function decoded(body: Readable, status: number, headers: Headers): Readable {
  const codings = (headers.get('content-encoding') ?? '')
    .split(',')
    .map(coding => coding.trim().toLowerCase())
    .filter(coding => coding && coding !== 'identity')
  if (!codings.length) return body
  if (status === 206) throw failure('分段内容采用了压缩编码，已中止读取', 502)
  if (codings.length > MAX_CODINGS || !codings.every(coding => Object.hasOwn(decoders, coding)))
    throw failure('下载响应采用了不支持的压缩格式', 502)

  for (const name of ['content-encoding', 'content-length', 'etag']) headers.delete(name)
  headers.set('accept-ranges', 'none')
  const steps = codings.reverse().map(coding => decoders[coding]!())
  // the reader sees a failure as an error of the last stream
  return pipeline([body, ...steps], () => undefined) as unknown as Readable
}
