import { computed, shallowRef, watch } from 'vue'
import { projectsApi, type ListedProject } from '#contracts/api/projects'
import { translateUi } from '#renderer/i18n'
import { untilNextRun } from '#renderer/kit'
import { ask } from '#renderer/requests'
import { shownProject } from '#renderer/studio/home/projects'
import type { Session } from '#renderer/studio/session/use-session'

/** The user's projects as a select offers them, and the open one even while they aren't known. Where none is open, one is. */
export function useProjectList(session: Session) {
  const projects = shallowRef<ListedProject[]>([])

  async function load() {
    const signal = untilNextRun()
    const list = await ask(projectsApi.list, {}, { signal }).catch(() => undefined)
    if (!list || signal.aborted) return
    projects.value = list.projects
    const shown = shownProject(session.project, list.projects)
    if (shown !== session.project) session.switchProject(shown)
  }
  watch(() => session.owner, load, { immediate: true })

  return computed(() => {
    const isListed = projects.value.some(({ id }) => id === session.project)
    const open = isListed ? [] : [{ id: session.project, name: '' }]
    return [...open, ...projects.value].map(({ id, name }) => ({
      value: id,
      label: name || translateUi('项目'),
    }))
  })
}
