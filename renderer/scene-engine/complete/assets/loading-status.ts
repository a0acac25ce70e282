/*
 * Provides one loading manager and one texture loader for the whole page, and turns the manager's
 * events into a fraction and a line of text. Each event passes through report, which formats it
 * with the fraction reached so far, stores the result and shows the text in the page. As the state
 * is shared, scenes that load at the same time write to the same status.
 */
import { LoadingManager, TextureLoader } from 'three'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'

type LoadingNews = { url?: string; loaded?: number; total?: number }

const STATUS_ELEMENT_ID = 'progressBar'

/** Of all the page's scenes together. */
const loadingStatus = { fraction: 0, text: '' }

/** Counts whatever the engine fetches, and tells of it in the page's status element, where there is one. */
export const sharedLoadingManager = new LoadingManager(
  () => report('load'),
  (url, loaded, total) => report('progress', { url, loaded, total }),
  url => report('error', { url }),
)
sharedLoadingManager.onStart = (url, loaded, total) => report('start', { url, loaded, total })

export const sharedTextureLoader = trackDisposable(new TextureLoader(sharedLoadingManager))

function formatLoadingStatus(
  event: 'start' | 'progress' | 'load' | 'error',
  { url, loaded = 0, total = 0 }: LoadingNews = {},
  previousFraction = 0,
) {
  const name = fileNameOf(url)
  // With 3 of 4 loaded this is 0.75. Without a total it is undefined, and each event then chooses
  // its own fallback.
  const counted = total > 0 ? Math.min(1, loaded / total) : undefined
  if (event === 'load') return { fraction: 1, text: 'Load complete!' }
  if (event === 'error')
    return { fraction: previousFraction, text: name ? `Load error: ${name}` : 'Load error!' }
  if (event === 'start')
    return { fraction: counted ?? 0.05, text: name ? `Loading: ${name}` : 'Loading assets...' }
  const fraction = counted ?? previousFraction
  const counts = total > 0 ? ` (${loaded}/${total})` : ''
  return {
    fraction,
    text: `Loading, please wait... ${(fraction * 100).toFixed(2)}% ${counts}${name && `, current: ${name}`}`,
  }
}

function report(event: Parameters<typeof formatLoadingStatus>[0], news?: LoadingNews) {
  // The old fraction is read before it is overwritten, so an error leaves the progress where it
  // was.
  Object.assign(loadingStatus, formatLoadingStatus(event, news, loadingStatus.fraction))
  // Where there is no document, as in a worker, the status is still kept but not shown.
  const element = globalThis.document?.getElementById(STATUS_ELEMENT_ID)
  if (element) element.textContent = loadingStatus.text
}

function fileNameOf(url = '') {
  // "a/b%20c.png?v=2" gives "b c.png". A path that ends in a slash has no last part and is shown
  // whole.
  const [path = ''] = url.split(/[?#]/, 1)
  const name = path.slice(path.lastIndexOf('/') + 1) || path
  try {
    return decodeURIComponent(name)
  } catch {
    return name // with a malformed escape, it is still a name
  }
}
