import { computed, shallowRef, watch } from 'vue'
import { projectsApi, type ListedProject } from '#contracts/api/projects'
import { translateUi } from '#renderer/i18n'
import { untilNextRun } from '#renderer/kit'
import { ask } from '#renderer/requests'
import { DEFAULT_PROJECT } from '#renderer/scope'
import { sortProjects } from '#renderer/studio/home/projects'
import type { Session } from '#renderer/studio/session/use-session'

/**
 * The user's projects as a select offers them, and the open one even while they aren't known. Where none is open, as
 * after the last one was deleted, the one before it is: otherwise all that the user has made would seem gone.
 */
export function useProjectList(session: Session) {
  const projects = shallowRef<ListedProject[]>([])
  const isListed = () => projects.value.some(({ id }) => id === session.project)

  async function load() {
    const signal = untilNextRun()
    const list = await ask(projectsApi.list, {}, { signal }).catch(() => undefined)
    if (!list || signal.aborted) return
    projects.value = list.projects
    const [last] = sortProjects(list.projects, 'recent')
    if (last && session.project === DEFAULT_PROJECT && !isListed()) session.switchProject(last.id)
  }
  watch(() => session.owner, load, { immediate: true })

  return computed(() => {
    const open = isListed() ? [] : [{ id: session.project, name: '' }]
    return [...open, ...projects.value].map(({ id, name }) => ({
      value: id,
      label: name || translateUi('项目'),
    }))
  })
}
