import { inject, provide, watch, watchEffect, type InjectionKey } from 'vue'
import { useCanvasOpening } from './canvas-opening/use-canvas-opening.ts'
import { createInserts } from './inserts.ts'
import { useLibraryHandoff } from './library/use-library-handoff.ts'
import { useNavigation, type Navigation } from './navigation/use-navigation.ts'
import { useSettingsOverlay } from './navigation/use-settings-overlay.ts'
import { createNotices } from './notices.ts'
import { useSession, type Session } from './session/use-session.ts'

/**
 * What every surface of the studio works with: who is signed in and which project is open (`session`), ways to
 * other surfaces (`navigation`), and the line for errors and news (`notices`).
 */
export type Studio = ReturnType<typeof createStudio>

/** Outlives the studio, which is built anew for each account: that somebody has signed out is read in the next one. */
const notices = createNotices()

/** The project whose canvas is open while nobody is signed in. */
let visited = ''

/** Who signs in on a canvas goes on there. */
function continueVisit(session: Session, navigation: Navigation) {
  const project = visited
  visited = ''
  const goOn = () => {
    if (!project || !session.signedIn) return
    session.switchProject(project)
    navigation.show('look')
  }
  watch(() => session.ready, goOn, { once: true })
  watchEffect(() => {
    if (session.ready && !session.signedIn) visited = navigation.surface === 'look' ? session.project : ''
  })
}

function createStudio() {
  if (notices.isError) notices.clear()
  const session = useSession(notices)
  const inserts = createInserts()
  const opening = useCanvasOpening()
  const navigation = useNavigation({ session, notices, inserts, opening })
  continueVisit(session, navigation)
  const handoff = useLibraryHandoff({ session, notices, inserts, navigation })
  const settings = useSettingsOverlay()
  return { notices, session, inserts, opening, navigation, handoff, settings }
}

const key: InjectionKey<Studio> = Symbol('studio')

export function provideStudio() {
  const studio = createStudio()
  provide(key, studio)
  return studio
}

export function useStudio() {
  const studio = inject(key)
  if (!studio) throw new Error('No studio is open above this component.')
  return studio
}
