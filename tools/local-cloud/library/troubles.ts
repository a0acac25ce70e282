import { failure } from '#contracts/errors'
import { digest } from '#tools/local-cloud/frame/state'
import { showcaseVersion } from './works.ts'

export type LibraryTroubles = ReturnType<typeof createLibraryTroubles>
export type LibraryPart = 'archive' | 'showcase' | 'pieces'

/** What tests do to the library behind the app's back. */
export function createLibraryTroubles() {
  let down: string[] = []
  let busyFor = 0
  let release = showcaseVersion

  return {
    /** These parts fail from now on, and all others work. */
    setDown: (parts: string) => (down = parts.split(' ')),
    setBusy: (requests: number) => (busyFor = requests),
    publish: () => (release = digest(release)),
    release: () => release,
    assertUp(part: LibraryPart) {
      const busy = part === 'archive' && busyFor > 0 && busyFor--
      if (busy || down.includes(part)) throw failure('灵感库暂时不可用', 503)
    },
  }
}
