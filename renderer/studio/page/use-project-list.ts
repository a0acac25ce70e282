import { computed, shallowRef, watch } from 'vue'
import { projectsApi, type ListedProject } from '#contracts/api/projects'
import { translateUi } from '#renderer/i18n'
import { ask } from '#renderer/requests'
import type { Session } from '#renderer/studio/session/use-session'

/** The user's projects as a select offers them, and the open one even while they aren't known. */
export function useProjectList(session: Session) {
  const projects = shallowRef<ListedProject[]>([])
  watch(
    () => session.owner,
    () =>
      ask(projectsApi.list).then(
        list => (projects.value = list.projects),
        () => undefined,
      ),
    { immediate: true },
  )
  return computed(() => {
    const open = projects.value.some(({ id }) => id === session.project)
      ? []
      : [{ id: session.project, name: '' }]
    return [...open, ...projects.value].map(({ id, name }) => ({
      value: id,
      label: name || translateUi('项目'),
    }))
  })
}
