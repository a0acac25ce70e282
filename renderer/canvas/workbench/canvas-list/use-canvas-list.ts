import { ref, watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { OpenCanvases } from './open-canvases.ts'
import type { CanvasListEntry } from '#renderer/canvas/core/services/canvas-services'
import { showErrorToast } from '#renderer/kit'
import { createScopedWorkspaceFileClient, translateUi, userErrorText } from '#renderer/shell'
import { createCanvasFile, listCanvasFiles } from './canvas-files.ts'
import { canvasPath, checkCanvasFolder, checkCanvasName, folderOf } from './canvas-names.ts'
import { copyCanvasFile } from './copy-canvas-file.ts'
import { planCanvasRemoval } from './plan-removal.ts'

export type CanvasList = ReturnType<typeof useCanvasList>

/** The canvases of a project, and what is done with them. One change at a time; what fails is told. */
export function useCanvasList(directory: string, { shown, ...open }: OpenCanvases) {
  const canvases = ref<CanvasListEntry[]>([])
  const folders = ref<string[]>([])
  const busy = ref(false)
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
    folders.value = found.folders
  }

  async function begin() {
    try {
      await refresh()
      if (!canvases.value.length) canvases.value = [await createCanvasFile(files(), { first: true })]
      const last = localStorage.getItem(lastShown)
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
      if (!others.length) throw error
      await showFirst(others)
      showErrorToast(error, '切换画布失败')
    }
  }

  async function show({ id, name }: CanvasListEntry) {
    try {
      await open.show(id)
    } catch (cause) {
      const reason = userErrorText(cause) || translateUi('读取画布失败')
      throw failure(msg`画布“${name}”打不开：${reason}`, 409, { cause })
    }
  }
  watch(shown, id => id && localStorage.setItem(lastShown, id))

  /** Whether it worked. */
  async function change(work: () => Promise<unknown>, failed: string) {
    if (busy.value) return false
    busy.value = true
    try {
      await work()
      return true
    } catch (error) {
      showErrorToast(error, failed)
      return false
    } finally {
      busy.value = false
    }
  }

  const moveFile = (id: string, target: string) =>
    open.flushSave(async () => {
      await files().rename(id, target)
      open.moved(id, target)
      await refresh()
    })

  return {
    canvases,
    folders,
    shown,
    busy,
    loadError,
    /** Finds canvases that others have made. */
    refresh: () => busy.value || refresh().catch(() => undefined),
    show: (canvas: CanvasListEntry) =>
      change(async () => canvas.id !== shown.value && (await show(canvas)), '切换画布失败'),
    create: (folder = '') =>
      change(async () => {
        const { id } = await createCanvasFile(files(), { folder })
        await refresh()
        await open.show(id)
      }, '新增画布失败'),
    rename: ({ id, name }: CanvasListEntry, text: string) =>
      change(async () => {
        const wanted = checkCanvasName(text)
        if (wanted !== name) await moveFile(id, canvasPath(folderOf(id), wanted))
      }, '重命名画布失败'),
    move: ({ id, name }: CanvasListEntry, text: string) =>
      change(async () => {
        const target = canvasPath(checkCanvasFolder(text), name)
        if (target !== id) await moveFile(id, target)
      }, '移动画布失败'),
    duplicate: (canvas: CanvasListEntry) =>
      change(async () => {
        let copy = ''
        await open.flushSave(async () => (copy = await copyCanvasFile(files(), canvas)))
        await refresh()
        await open.show(copy)
      }, '复制画布失败'),
    createFolder: (text: string) =>
      change(async () => {
        const folder = checkCanvasFolder(text)
        if (!folder) throw failure('请输入文件夹名称')
        await files().mkdir(folder)
        await refresh()
      }, '新建文件夹失败'),
    remove: ({ id }: CanvasListEntry) =>
      change(async () => {
        const other = canvases.value.find(canvas => canvas.id !== id)
        if (!other) throw failure('至少保留一个画布')
        if (shown.value === id) await open.show(other.id)
        await open.flushSave(async () => {
          await files().removeCanvas(id, await planCanvasRemoval(files(), id, open.retainedNodes()))
          open.close(id)
        })
        await refresh()
      }, '删除画布失败'),
  }
}
