import { reactive, ref, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import { msg, t } from '#renderer/i18n'
import { previewUrl } from '#renderer/media'
import { requestJson } from '#renderer/requests'
import { DEFAULT_PROJECT } from '#renderer/scope'
import type { PlayKey } from '#renderer/studio/play-templates'
import type { Studio } from '#renderer/studio/studio'
import { freeProjectName, type Project } from './projects.ts'

export type Projects = ReturnType<typeof useProjects>

const ROUTE = '/api/imagine/workspace/projects'
const THUMBNAILS = 12

/** The user's projects, and what can be done with a whole one. */
export function useProjects({ session, navigation, notices }: Studio) {
  const list = shallowRef<Project[]>([])
  const thumbnails = shallowRef<Record<string, string[]>>({})
  const state = ref<'loading' | 'ready' | 'error'>('loading')
  const busy = ref(false)

  async function load() {
    try {
      const { projects } = await requestJson(ROUTE, { failed: () => msg`项目列表读取失败` })
      if (!Array.isArray(projects)) throw failure('项目列表读取失败', 502)
      list.value = projects as Project[]
      state.value = 'ready'
      thumbnails.value = Object.fromEntries(
        await Promise.all(list.value.slice(0, THUMBNAILS).map(readThumbnails)),
      )
    } catch (error) {
      if (state.value === 'loading') state.value = 'error'
      notices.showError(error)
    }
  }

  async function post(path: string, body: object) {
    return requestJson(ROUTE + path, {
      method: 'POST',
      body: JSON.stringify(body),
      failed: () => msg`项目操作失败`,
    })
  }

  /** One change at a time. */
  async function change(work: () => Promise<unknown>) {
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
        const taken = list.value.map(({ name }) => name)
        const { project } = await post('', { name: freeProjectName(base, taken) })
        const id = (project as Project | undefined)?.id
        if (!id) throw failure('没有拿到新项目', 502)
        void navigation.openProject(id, play)
      })
    },
    rename({ id }: Project, name: string) {
      return change(async () => {
        await post('/rename', { id, name })
        await load()
      })
    },
    remove({ id }: Project) {
      return change(async () => {
        await post('/remove', { id })
        if (id === session.project) session.switchProject(DEFAULT_PROJECT)
        await load()
      })
    },
    /** It can't be shown: the project's next picture takes its place. */
    dropThumbnail(id: string) {
      thumbnails.value = { ...thumbnails.value, [id]: thumbnails.value[id]!.slice(1) }
    },
  })
}

/** The project's first few pictures, small. */
async function readThumbnails({ id }: Project) {
  const query = new URLSearchParams({ project: id })
  const body = await requestJson(`${WORKSPACE_FILE_ROUTE}?${query}`).catch(() => undefined)
  const entries = (body?.entries ?? []) as { path?: string; mime?: string; revision?: string }[]
  const pictures = entries.filter(({ path, mime }) => path && mime?.startsWith('image/')).slice(0, 5)
  const address = ({ path = '', revision: v = '' }) =>
    previewUrl(`${WORKSPACE_FILE_ROUTE}?${new URLSearchParams({ project: id, path, v })}`)
  return [id, pictures.map(address)] as const
}
