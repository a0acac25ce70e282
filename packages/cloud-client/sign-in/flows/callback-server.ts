import { hash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { signInFailed } from '#cloud-client/sign-in/account'

/** What the browser came with: a code, the vendor's refusal, or something that isn't this sign-in's. */
export type CallbackOutcome = 'code' | 'refused' | 'stranger'

export type CallbackOptions = {
  /** Tried in order; 0 is any free one. */
  ports: number[]
  path: string
  state: string
  page(outcome: CallbackOutcome): { status: number; type: string; body: string }
}

/** Waits on this machine for the one visit with which the browser brings a sign-in's code. */
export async function openCallbackServer({ ports, path, state, page }: CallbackOptions) {
  const code = Promise.withResolvers<string>()
  code.promise.catch(() => {}) // a pasted code may have won, and nobody waits for this one
  let visited = false

  const server = createServer(({ method, url = '' }, response) => {
    const { pathname, searchParams: query } = URL.parse(url, 'http://localhost') ?? {}
    const ours = !visited && method === 'GET' && pathname === path && query?.get('state') === state
    const given = ours && !query.has('error') && query.get('code')
    const { status, type, body } = page(given ? 'code' : ours ? 'refused' : 'stranger')
    visited ||= ours
    response.writeHead(status, {
      'content-type': `${type}; charset=utf-8`,
      'cache-control': 'no-store',
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
      'referrer-policy': 'no-referrer',
    })
    // only when the page is on its way: the end of the sign-in closes the connection
    if (ours) response.once('close', () => (given ? code.resolve(given) : code.reject(signInFailed())))
    response.end(body)
  })
  for (const port of ports) {
    if (!server.listening) await once(server.listen(port, '127.0.0.1'), 'listening').catch(() => {}) // it is taken
  }

  return {
    /** None when all were taken. */
    port: (server.address() as AddressInfo | null)?.port,
    code: code.promise,
    [Symbol.dispose]() {
      server.close()
      server.closeAllConnections()
    },
  }
}

/** Proves to the vendor that whoever brings the code is who asked for it. */
export function createProofKey() {
  const verifier = randomBytes(32).toString('base64url')
  const challenge = { code_challenge: hash('sha256', verifier, 'base64url'), code_challenge_method: 'S256' }
  return { verifier, challenge }
}
