import { VIDEO_CONTENT_ROUTE } from '#contracts/api/files'
import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'

/** Raised when the server makes previews or playback copies in a new way: every address then changes. */
const PREVIEW_VERSION = 3
const PLAYBACK_VERSION = 2

/** The address of a small picture of a project file. Other addresses stay as they are. */
export function previewUrl(address: string, size = 1024) {
  const edge = size === 320 ? 320 : 1024
  return withQuery(address, [WORKSPACE_FILE_ROUTE], `-preview-v${PREVIEW_VERSION}-${edge}`, {
    preview: '1',
    ...(edge === 320 && { previewSize: '320' }),
  })
}

/** The address of a copy that any browser plays. The app's own window plays most files as they are. */
export function videoPlaybackUrl(address: string, force = false) {
  const inApp = Boolean(window.quorDesktop)
  if (inApp && !force) return address
  const version = `-playback-v${PLAYBACK_VERSION}${inApp ? '-source-v1' : ''}`
  return withQuery(address, [WORKSPACE_FILE_ROUTE, VIDEO_CONTENT_ROUTE], version, {
    playback: '1',
    ...(inApp && { playbackQuality: 'source' }),
  })
}

function withQuery(address: string, routes: string[], version: string, query: Record<string, string>) {
  const url = URL.parse(address, location.origin)
  if (url?.origin !== location.origin || !routes.includes(url.pathname)) return address
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value)
  const revision = url.searchParams.get('v')
  if (revision) url.searchParams.set('v', revision + version)
  return url.pathname + url.search
}
