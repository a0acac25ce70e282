import { ref } from 'vue'
import { projectsApi } from '#contracts/api/projects'
import { showErrorToast } from '#renderer/kit'
import { ask } from '#renderer/requests'
import { currentScopeProject } from '#renderer/scope'

/** The name of the open project; empty until it is known. */
export function useProjectName() {
  const name = ref('')
  const project = currentScopeProject()

  async function load() {
    const { projects } = await ask(projectsApi.list)
    name.value = projects.find(({ id }) => id === project)?.name ?? ''
  }
  load().catch(() => undefined) // the canvas works without it

  /** Shows the new name at once, and the old one again when it can't be kept. */
  async function rename(text: string) {
    const before = name.value
    const wanted = text.trim()
    if (!wanted || wanted === before) return
    name.value = wanted
    try {
      await ask(projectsApi.rename, { id: project, name: wanted })
    } catch (error) {
      name.value = before
      showErrorToast(error, '操作失败')
    }
  }
  return { name, rename }
}
