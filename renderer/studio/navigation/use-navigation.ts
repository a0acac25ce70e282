import { useEventListener } from '@vueuse/core'
import { reactive, ref } from 'vue'
import { projectsApi } from '#contracts/api/projects'
import { recordOf } from '#contracts/json'
import { savePage } from '#renderer/page'
import { ask } from '#renderer/requests'
import type { CanvasOpening } from '#renderer/studio/canvas-opening/use-canvas-opening'
import type { Inserts } from '#renderer/studio/inserts'
import type { Notices } from '#renderer/studio/notices'
import type { PlayKey } from '#renderer/studio/play-templates'
import type { Session } from '#renderer/studio/session/use-session'
import type { SurfaceId } from '#renderer/studio/surfaces'

export type HomeSection = 'home' | 'projects' | 'cases'
export type Navigation = ReturnType<typeof useNavigation>
type Services = { session: Session; notices: Notices; inserts: Inserts; opening: CanvasOpening }

/** Moves between the studio's surfaces. The canvas is left only once its work is saved. */
export function useNavigation({ session, notices, inserts, opening }: Services) {
  const surface = ref<SurfaceId>('home')
  const section = ref<HomeSection>('home')
  /** Counts the requests for a section: the one that shows already scrolls back to its top. */
  const sectionRequest = ref(0)
  /** Raised by each move; a slower one that started before gives up. */
  let moves = 0

  function show(next: SurfaceId) {
    moves++
    surface.value = next
  }

  function requestSection(next: HomeSection) {
    section.value = next
    sectionRequest.value++
  }

  const openCanvas = () => {
    const move = ++moves
    return opening.enter(() => {
      if (move !== moves) return false
      show('look')
      return true
    })
  }

  /** Whether the canvas can be left: its work is saved, and nobody has moved on meanwhile. */
  async function canLeaveCanvas() {
    const move = ++moves
    if (surface.value !== 'look') return true
    try {
      await savePage()
    } catch (error) {
      const isTold = recordOf(error).isUnfinished // what still runs, where no draft is in danger
      if (!isTold && move === moves) notices.showError('草稿保存失败，仍留在工作台，请重试')
      return false
    }
    return move === moves
  }

  async function navigate(next: SurfaceId) {
    if (opening.isBusy()) return
    if (next !== 'look' && !(await canLeaveCanvas())) return
    if (next === 'look' && surface.value !== 'look') await openCanvas()
    else show(next)
  }

  async function openProject(id: string, play?: PlayKey) {
    if (opening.isBusy() || !(await canLeaveCanvas())) return
    session.switchProject(id)
    if (play) inserts.addPlayPrompt(play)
    // keeps the list of recent projects; the canvas opens all the same
    ask(projectsApi.open, { id }).catch(() => undefined)
    await openCanvas()
  }

  /** Asked for from within the canvas, which speaks with the user about what is lost. They may stay. */
  const onRequest = (name: string, open: () => void) =>
    useEventListener(window, name, async () => {
      const stays = await savePage().catch(error => recordOf(error).isDeclined)
      if (!stays) open()
    })
  onRequest('quor-open-home', () => show('home'))
  onRequest('quor-open-canvas', () => show('look'))
  onRequest('quor-open-projects', () => {
    requestSection('projects')
    show('home')
  })

  return reactive({
    surface,
    section,
    sectionRequest,
    show,
    /** Gives a test of whether the user has stayed where they are now. */
    mark() {
      const marked = moves
      return () => marked === moves
    },
    navigate,
    openProject,
    openSection(next: HomeSection) {
      requestSection(next)
      return navigate('home')
    },
  })
}
