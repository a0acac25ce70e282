import type { CloudFetch } from './cloud-gateway.ts'

const SECOND = 1000

/**
 * How long the cloud may neither take nor send anything. A request that moves, however slowly, goes on; one that
 * doesn't has failed. Nobody else limits a request to the cloud.
 */
const PATIENCE: [path: RegExp, milliseconds: number][] = [
  [/^\/api\/imagine\/(session$|config$|login-password|email\/|password\/reset)/, 20 * SECOND],
  // the user's own models are listed without the cloud's
  [/^\/api\/ai\/(media\/)?models$/, 15 * SECOND],
  [/^\/api\/imagine\/generation\/[^/]+\/cancel$/, 15 * SECOND],
  [/^\/api\/imagine\/((desktop\/)?(generate|video)$|generation\/|video\/|desktop\/results\/)/, 60 * SECOND],
  // a text model may think before its first word
  [/^\/api\/(ai\/generate$|imagine\/(text$|desktop\/model\/))/, 600 * SECOND],
]

export const patienceWith = (pathname: string) =>
  PATIENCE.find(([path]) => path.test(pathname))?.[1] ?? 120 * SECOND

type Request = Omit<RequestInit, 'signal'> & { signals: (AbortSignal | undefined)[] }

/** Fetches over `send`, and gives up once nothing has moved for so long, whatever signals the caller has. */
export async function fetchPatiently(
  send: CloudFetch,
  url: URL,
  { signals, body, ...request }: Request,
  milliseconds = patienceWith(url.pathname),
) {
  const silence = watchSilence(milliseconds)
  const signal = AbortSignal.any([silence.signal, ...signals.filter(one => one !== undefined)])
  const sent = body && streamed(body, silence.wait)
  silence.wait()
  try {
    const response = await send(url, { ...request, signal, ...(sent && { body: sent, duplex: 'half' }) })
    return received(response, silence)
  } finally {
    silence.rest()
  }
}

type Silence = ReturnType<typeof watchSilence>

function watchSilence(milliseconds: number) {
  const ended = new AbortController()
  let timer: NodeJS.Timeout | undefined
  const rest = () => clearTimeout(timer)
  return {
    signal: ended.signal,
    rest,
    wait() {
      rest()
      const timeout = new DOMException('The operation was aborted due to timeout', 'TimeoutError')
      timer = setTimeout(() => ended.abort(timeout), milliseconds).unref()
    },
  }
}

/** Shorter texts leave in one piece. */
const LONG_TEXT = 1024 * 1024

/** A long body leaves piece by piece, and each is a sign of life. */
function streamed(body: BodyInit, onPiece: () => void): BodyInit {
  const long = typeof body === 'string' && body.length > LONG_TEXT ? new Blob([body]) : body
  const stream = long instanceof Blob ? long.stream() : long
  if (!(stream instanceof ReadableStream)) return body
  return stream.pipeThrough(
    new TransformStream({
      transform(piece, controller) {
        onPiece()
        controller.enqueue(piece)
      },
    }),
  )
}

/** Only while somebody waits for the next piece can a service be silent: a player may pause. */
function received(response: Response, { wait, rest }: Silence) {
  if (!response.body) return response
  const reader = response.body.getReader()
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        wait()
        const { done, value } = await reader.read().finally(rest)
        if (done) controller.close()
        else controller.enqueue(value)
      },
      cancel: reason => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  )
  return new Response(body, response)
}
