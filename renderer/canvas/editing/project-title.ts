import { projectsApi } from '#contracts/api/projects'
import { t } from '#renderer/i18n'
import { ask } from '#renderer/requests'
import { currentScopeProject } from '#renderer/scope'

/** The name that the user has given to the open project; empty while it has none, or isn't known. */
export async function projectTitle() {
  const { projects } = await ask(projectsApi.list).catch(() => ({ projects: [] }))
  const name = projects.find(({ id }) => id === currentScopeProject())?.name ?? ''
  return name.startsWith(t('studio.home.untitled')) ? '' : name
}
