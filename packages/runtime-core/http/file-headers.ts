import { bareType } from '#contracts/media/media-formats'

/**
 * Keeps a served file from running as a page of the app, whatever it holds: a project's SVG or HTML is only ever
 * shown.
 */
export function fileContentHeaders(mime: string) {
  const type = bareType(mime)
  const policy = /^(audio|video)\/[\w.+-]+$/.test(type)
    ? "default-src 'none'; media-src 'self'; sandbox allow-same-origin"
    : "default-src 'none'; style-src 'unsafe-inline'; img-src data: blob:; sandbox"
  return { 'content-security-policy': policy, 'x-content-type-options': 'nosniff' }
}

/** What to pass on with a file that was fetched from elsewhere. */
export function forwardedFileHeaders({ headers }: Pick<Response, 'headers'>) {
  const names = [
    'content-type',
    ...(headers.has('content-encoding') ? [] : ['content-length']), // the length of the packed bytes
    'content-range',
    'accept-ranges',
    'etag',
    'last-modified',
    'cache-control',
  ]
  const forwarded = names.flatMap(name => {
    const value = headers.get(name)
    return value === null ? [] : [[name, value]]
  })
  return {
    ...(Object.fromEntries(forwarded) as Record<string, string>),
    ...fileContentHeaders(headers.get('content-type') ?? ''),
  }
}
