import { until } from '@vueuse/core'
import { ElMessage } from 'element-plus'
import { ref, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { untilAborted } from '#contracts/until-aborted'
import { mayBeLeft } from '#contracts/workspace/project-layout'
import { assertProjectAssetPath, folderOf, rebasePath } from '#contracts/workspace/workspace-path'
import type {
  CanvasListEntry,
  CanvasServices,
  FileMutation,
} from '#renderer/canvas/core/services/canvas-services'
import { createScopedWorkspaceFileClient, requireConfirmedRevisions } from '#renderer/files'
import type { UnfinishedJob } from '#renderer/generation'
import { translateUi, userErrorText } from '#renderer/i18n'
import { isCancellation, showErrorToast } from '#renderer/kit'
import { recall, remember } from '#renderer/page'
import { createCanvasFile, listCanvasFiles } from './canvas-files.ts'
import { jobsOnCanvases } from './canvas-jobs.ts'
import { canvasPath, checkCanvasFolder, checkCanvasName } from './canvas-names.ts'
import { copyCanvasFile } from './copy-canvas-file.ts'
import { assertNotRetained, runCanvasFileMutation } from './file-mutation.ts'
import type { OpenCanvases } from './open-canvases.ts'

const BUSY = '画布正在加载或编辑，请稍后重试'

/**
 * A canvas, and its revision when the user began to decide about it: what others store after that isn't touched. `jobs`
 * are the orders of one that may be deleted.
 */
export type SeenCanvas = CanvasListEntry & { revision?: string; jobs?: UnfinishedJob[] }

export type CanvasList = ReturnType<typeof useCanvasList>

/** The canvases of a project, and what is done with them. One change at a time; what fails is told. */
export function useCanvasList(
  directory: string,
  open: OpenCanvases,
  /** Runs each move or removal, for whoever else has files open. */
  coordinate: CanvasServices['coordinateWorkspaceFiles'] = (_directory, _mutation, run) => run(),
) {
  const { shown } = open
  const canvases = ref<CanvasListEntry[]>([])
  const folders = ref<string[]>([])
  /** The folder that the user looks at, and where new canvases go; `*` for all. */
  const folder = ref('*')
  const busy = ref(false)
  /** The canvas whose name is being typed. */
  const renamed = shallowRef<SeenCanvas>()
  const loadError = ref('')
  const files = () => createScopedWorkspaceFileClient(directory)
  const lastShown = `quorvex.canvas.active.${directory}`

  async function refresh() {
    const found = await listCanvasFiles(files())
    // one that was removed elsewhere stays while it is open: it may hold edits
    const gone = canvases.value.filter(
      ({ id }) => open.isOpen(id) && !found.canvases.some(other => other.id === id),
    )
    canvases.value = [...found.canvases, ...gone]
    const inUse = canvases.value.map(({ id }) => folderOf(id)).filter(Boolean)
    folders.value = [...new Set([...found.folders, ...inUse])].sort()
    if (folder.value && !folders.value.includes(folder.value)) folder.value = '*'
  }

  async function begin() {
    try {
      await refresh()
      if (!canvases.value.length) canvases.value = [await createCanvasFile(files(), { first: true })]
      const last = recall(lastShown)
      await showFirst(
        canvases.value.toSorted((one, other) => Number(other.id === last) - Number(one.id === last)),
      )
    } catch (error) {
      loadError.value = userErrorText(error) || translateUi('读取画布失败')
    }
  }
  void begin()

  /** The first that can be read. What is wrong with those before it is told. */
  async function showFirst([canvas, ...others]: CanvasListEntry[]): Promise<void> {
    try {
      await show(canvas!)
    } catch (error) {
      if (isCancellation(error)) throw error // the page has gone on elsewhere
      if (others.length) await showFirst(others)
      else await addCanvas({}).catch(() => Promise.reject(error)) // a damaged one must not keep the project shut
      showErrorToast(error, '切换画布失败')
    }
  }

  async function show({ id, name }: CanvasListEntry) {
    try {
      await open.show(id)
    } catch (cause) {
      if (isCancellation(cause)) throw cause
      const reason = userErrorText(cause) || translateUi('读取画布失败')
      throw failure(msg`画布“${name}”打不开：${reason}`, 409, { cause })
    }
  }
  watch(shown, id => id && remember(lastShown, id))

  /** A canvas whose file can't be read any more goes on in a copy. The file stays, for the user to delete. */
  async function replace(id: string, copy: string) {
    try {
      await open.show(copy)
      open.close(id)
      await refresh()
      ElMessage.warning(translateUi('原画布的文件已损坏，你的内容都在这个新画布中'))
    } catch (error) {
      showErrorToast(error, '切换画布失败')
    }
  }

  /** One change at a time. */
  async function alone<Result>(work: () => Promise<Result>) {
    if (busy.value) throw failure(BUSY, 409)
    busy.value = true
    try {
      return await work()
    } finally {
      busy.value = false
    }
  }

  /** For files, of which many may be moved, and for going to another canvas meanwhile: neither is refused. */
  async function inTurn(work: () => Promise<void>, signal?: AbortSignal) {
    while (busy.value) await untilAborted(until(busy).toBe(false), signal)
    await alone(work)
  }

  /** For the user: whether it worked. */
  async function change(work: () => Promise<unknown>, failed: string) {
    if (busy.value) return false
    try {
      await alone(work)
      return true
    } catch (error) {
      showErrorToast(error, failed)
      return false
    }
  }

  /** For agents, who hear what fails, and move nothing in a list in which the user is typing. */
  const operation =
    <Args extends unknown[], Result>(work: (...args: Args) => Promise<Result>, { moves = true } = {}) =>
    async (...args: Args) => {
      if (moves && renamed.value) throw failure(BUSY, 409)
      return alone(() => work(...args))
    }

  /** Somebody else may have made it since the list was read. */
  async function findCanvas(id: string) {
    const listed = () => canvases.value.find(canvas => canvas.id === id)
    if (!listed()) await refresh()
    const canvas = listed()
    if (!canvas) throw failure('画布不存在，请重新获取画布列表', 404)
    return canvas
  }

  async function switchCanvas(id: string) {
    if (id !== shown.value) await show(await findCanvas(id))
  }

  /** The canvas that the user has pressed last, until its turn comes. It may be moved before that. */
  let pressed = ''
  async function press(id: string) {
    pressed = id === shown.value ? '' : id
    await inTurn(async () => {
      const next = pressed
      pressed = ''
      if (next) await switchCanvas(next)
    })
  }

  async function addCanvas(wanted: { folder?: string; name?: string }) {
    const { id } = await createCanvasFile(files(), wanted)
    await refresh()
    await open.show(id)
    return id
  }

  const storedRevision = async (id: string) =>
    requireConfirmedRevisions((await files().list()).entries, id)[0]!.revision

  async function mutate(mutation: FileMutation, signal?: AbortSignal, agreed?: UnfinishedJob[]) {
    const { path, target } = mutation
    if (target === path) return
    const world = {
      files: files(),
      open,
      agreed,
      listCanvases: () => refresh().then(() => canvases.value.map(({ id }) => id)),
      async done(changed: readonly string[]) {
        if (target !== undefined) {
          folder.value = rebasePath(folder.value, path, target)
          pressed = rebasePath(pressed, path, target)
        }
        if (changed.length || folders.value.includes(path)) await refresh()
      },
    }
    await coordinate(directory, mutation, () => runCanvasFileMutation(world, mutation, signal), signal)
  }

  async function mutateWorkspaceFiles(asked: string, mutation: FileMutation, signal?: AbortSignal) {
    if (asked !== directory) throw failure('工作目录已切换，请重新打开节点', 409)
    if (renamed.value) throw failure(BUSY, 409)
    const { path, target } = mutation
    if (target !== undefined || !mayBeLeft(path)) assertProjectAssetPath(path)
    if (target !== undefined) assertProjectAssetPath(target)
    await inTurn(async () => {
      assertNotRetained(open, mutation)
      await mutate(mutation, signal)
    }, signal)
  }

  const asSeen = (path: string, revision?: string) => ({
    path,
    sourceEntries: revision ? [{ path, revision }] : undefined,
  })

  async function moveFile(path: string, target: string, seen?: string) {
    await mutate({ ...asSeen(path, seen), target })
    return target
  }

  async function renameCanvas(id: string, text: string, seen?: string) {
    const name = checkCanvasName(text)
    const target = canvasPath(folderOf(id), name)
    if (target !== id && canvases.value.some(canvas => canvas.id === target))
      throw failure(msg`已有名为“${name}”的画布，请换个名称`, 409)
    return moveFile(id, target, seen)
  }

  async function moveCanvasFile(id: string, text: string, seen?: string) {
    const moved = await moveFile(id, canvasPath(checkCanvasFolder(text), (await findCanvas(id)).name), seen)
    if (moved !== id) folder.value = folderOf(moved)
    return moved
  }

  async function duplicateCanvas(id: string, target?: string) {
    const copy = await copyCanvasFile(files(), open, await findCanvas(id), target)
    await refresh()
    return copy
  }

  async function createCanvasFolder(text: string) {
    const made = checkCanvasFolder(text)
    if (!made) throw failure('请输入文件夹名称')
    await files().mkdir(made)
    await refresh()
    folder.value = made
    return { folder: made }
  }

  async function deleteCanvas(id: string, { revision, jobs }: Partial<SeenCanvas> = {}) {
    await findCanvas(id)
    await mutate(asSeen(id, revision), undefined, jobs)
  }

  return {
    canvases,
    folders,
    folder,
    shown,
    busy,
    renamed,
    loadError,
    /** Finds canvases that others have made, but never moves the one whose name is being typed. */
    refresh: () => busy.value || renamed.value || refresh().catch(() => undefined),
    /** Before the user is asked about a canvas. Nothing where it can't be read, which is told. */
    async see(canvas: CanvasListEntry, { withJobs = false } = {}): Promise<SeenCanvas | undefined> {
      try {
        const revision = await storedRevision(canvas.id)
        const jobs = withJobs ? await jobsOnCanvases({ files: files(), open }, [canvas.id]) : undefined
        return { ...canvas, revision, jobs }
      } catch (error) {
        showErrorToast(error, '读取画布版本失败')
      }
    },
    replace,
    show: ({ id }: CanvasListEntry) => press(id).catch(error => showErrorToast(error, '切换画布失败')),
    create: () =>
      change(() => addCanvas({ folder: folder.value === '*' ? '' : folder.value }), '新增画布失败'),
    rename: ({ id, revision }: SeenCanvas, text: string) =>
      change(() => renameCanvas(id, text, revision), '重命名画布失败'),
    move: ({ id, revision }: SeenCanvas, text: string) =>
      change(() => moveCanvasFile(id, text, revision), '移动画布失败'),
    duplicate: ({ id }: CanvasListEntry) =>
      change(async () => open.show(await duplicateCanvas(id)), '复制画布失败'),
    createFolder: (text: string) => change(() => createCanvasFolder(text), '新建文件夹失败'),
    remove: (canvas: SeenCanvas) => change(() => deleteCanvas(canvas.id, canvas), '删除画布失败'),

    operations: {
      findCanvas,
      // a name that nobody goes on typing must not hold up an agent all night
      switchCanvas: operation(switchCanvas, { moves: false }),
      addCanvas: operation(addCanvas, { moves: false }),
      renameCanvas: operation(renameCanvas),
      moveCanvasFile: operation(moveCanvasFile),
      duplicateCanvas: operation(duplicateCanvas),
      createCanvasFolder: operation(createCanvasFolder),
      deleteCanvas: operation((id: string) => deleteCanvas(id)),
      mutateWorkspaceFiles,
    },
  }
}
