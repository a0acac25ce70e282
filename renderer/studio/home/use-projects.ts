/*
 * Holds the list of projects with a few thumbnails each, and creates, renames and removes
 * projects. Each of these changes runs through one guard that reports errors and keeps a second
 * change out, and renaming and removing then load the list again. The list is also loaded at once
 * and whenever the session's owner changes.
 */
import { reactive, ref, shallowRef, watch } from 'vue'
import { filesApi, type PathRevision } from '#contracts/api/files'
import { projectsApi, type ListedProject } from '#contracts/api/projects'
import { msg } from '#contracts/i18n/message'
import { underFreeName } from '#contracts/workspace/under-free-name'
import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import { announceCharacterChange } from '#renderer/characters'
import { t } from '#renderer/i18n'
import { previewUrl } from '#renderer/media'
import { ask } from '#renderer/requests'
import { DEFAULT_PROJECT } from '#renderer/scope'
import type { PlayKey } from '#renderer/studio/play-templates'
import type { Studio } from '#renderer/studio/studio'
import { freeProjectName } from './projects.ts'

export type Projects = ReturnType<typeof useProjects>

/**
 * Only the first projects of the list, in the order the server gives, have their files read for
 * pictures.
 */
const THUMBNAILS = 12
const told = { failed: () => msg`项目操作失败` }

/** The user's projects, and what can be done with a whole one. */
export function useProjects({ session, navigation, notices }: Studio) {
  const list = shallowRef<ListedProject[]>([])
  const thumbnails = shallowRef<Record<string, string[]>>({})
  const state = ref<'loading' | 'ready' | 'error'>('loading')
  const busy = ref(false)

  async function load() {
    try {
      list.value = (await ask(projectsApi.list, {}, { failed: () => msg`项目列表读取失败` })).projects
      // Set before the thumbnails are read, so the list needn't wait for up to twelve more
      // requests.
      state.value = 'ready'
      thumbnails.value = Object.fromEntries(
        await Promise.all(list.value.slice(0, THUMBNAILS).map(readThumbnails)),
      )
    } catch (error) {
      // Only a first load or an explicit reload ends in the error state. When a load after a
      // change fails, the state stays ready and the user gets a notice.
      if (state.value === 'loading') state.value = 'error'
      notices.showError(error)
    }
  }

  /** One change at a time. */
  async function change(work: () => Promise<unknown>) {
    // A second change is dropped, not queued.
    if (busy.value) return
    busy.value = true
    try {
      await work()
    } catch (error) {
      notices.showError(error)
    } finally {
      busy.value = false
    }
  }

  function reload() {
    state.value = 'loading'
    return load()
  }
  watch(() => session.owner, reload, { immediate: true })

  return reactive({
    list,
    thumbnails,
    state,
    busy,
    reload,

    create(play?: PlayKey) {
      return change(async () => {
        const base = t(play ? `shell.play.${play}.title` : 'studio.home.untitled')
        // When a name was refused, the list is read again first, so that the next proposal avoids
        // names it didn't know of.
        async function findFree(refused?: string) {
          if (refused) await load()
          return freeProjectName(
            base,
            list.value.map(({ name }) => name),
          )
        }
        const { project } = await underFreeName(findFree, name => ask(projectsApi.create, { name }, told))
        // Not awaited: busy ends once the project exists, not once its canvas is open.
        void navigation.openProject(project.id, play)
      })
    },
    rename({ id }: ListedProject, name: string) {
      return change(async () => {
        await ask(projectsApi.rename, { id, name }, told)
        // A failure in here is reported by load itself and doesn't reject, so the rename still
        // counts as done.
        await load()
      })
    },
    remove({ id }: ListedProject) {
      return change(async () => {
        await ask(projectsApi.remove, { id }, told)
        if (id === session.project) session.switchProject(DEFAULT_PROJECT) // from within it, nothing can be read
        announceCharacterChange() // its own are gone
        await load()
      })
    },
    /** It can't be shown: the project's next picture takes its place. */
    dropThumbnail(id: string) {
      // The ref is shallow: a new object is needed for the change to be noticed.
      thumbnails.value = { ...thumbnails.value, [id]: thumbnails.value[id]!.slice(1) }
    },
  })
}

/** The project's first few pictures, small. */
async function readThumbnails({ id }: ListedProject) {
  // A project whose files can't be read gets no pictures; a rejection here would cost all projects
  // theirs, since they are awaited together.
  const list = await ask(filesApi.list, {}, { query: { project: id } }).catch(() => undefined)
  const pictures = (list?.entries ?? []).filter(({ mime }) => mime.startsWith('image/')).slice(0, 5)
  // The revision is part of the address, so a changed picture gets a new one.
  const address = ({ path, revision: v }: PathRevision) =>
    previewUrl(`${WORKSPACE_FILE_ROUTE}?${new URLSearchParams({ project: id, path, v })}`)
  return [id, pictures.map(address)] as const
}
