/*
 * Lists a project's canvas files, remembers per directory which one was shown, and carries out the
 * user's changes to them. A watcher on the directory fills the list and picks the canvas to show.
 * The returned actions all go through `change`, which lets one run at a time and turns a failure
 * into a toast and false. Renaming, moving and removing touch the files inside the screen's
 * `flushSave`, so that no save comes between, and the list is read again afterwards.
 */
import { ref, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { CleanupCanvas } from '#creative-core/canvas-cleanup'
import { showErrorToast } from '#renderer/canvas/node-kit/error-toast'
import type { CanvasListEntry } from '#renderer/canvas/services/canvas-services'
import { createScopedWorkspaceFileClient, translateUi, userErrorText } from '#renderer/shell'
import { createCanvasFile, listCanvasFiles } from './canvas-files.ts'
import { canvasPath, checkCanvasFolder, checkCanvasName, folderOf } from './canvas-names.ts'
import { planCanvasRemoval } from './plan-removal.ts'

/** The view that has the shown canvas open. */
export type CanvasOnScreen = {
  /** Resolves once the canvas is there. */
  open: (path: string) => Promise<void>
  /** Brings its file up to date, then runs this before anything else is saved. */
  flushSave: (whilePaused?: () => unknown) => Promise<void>
  /** Its file has moved. */
  followFile: (path: string) => void
  /** All nodes that it shows or could bring back. */
  retainedNodes: () => CleanupCanvas['nodes']
}

export type CanvasList = ReturnType<typeof useCanvasList>

/** The canvases of a project, and which one is shown. One change at a time; what fails is told. */
export function useCanvasList(directory: () => string, screen: () => CanvasOnScreen | undefined) {
  const canvases = ref<CanvasListEntry[]>([])
  const folders = ref<string[]>([])
  const shown = ref('')
  const busy = ref(false)
  const loadError = ref('')
  const files = () => createScopedWorkspaceFileClient(directory())
  const lastShown = () => `quorvex.canvas.active.${directory()}`

  async function refresh() {
    const found = await listCanvasFiles(files())
    canvases.value = found.canvases
    folders.value = found.folders
  }

  watch(
    directory,
    async () => {
      try {
        await refresh()
        // A project without canvases gets one here, which is also what makes the fallback to the
        // first entry below sound.
        if (!canvases.value.length) canvases.value = [await createCanvasFile(files())]
        const last = localStorage.getItem(lastShown())
        // The remembered canvas may have been renamed or removed since; then the first in the list
        // is shown.
        shown.value = (canvases.value.find(({ id }) => id === last) ?? canvases.value[0]!).id
      } catch (error) {
        loadError.value = userErrorText(error) || translateUi('读取画布失败')
      }
    },
    { immediate: true },
  )
  watch(shown, id => localStorage.setItem(lastShown(), id))

  async function open(id: string) {
    // `shown` follows only after the canvas has opened, so a failure leaves the earlier one marked
    // as shown and remembered.
    await screen()!.open(id)
    shown.value = id
  }

  /** Whether it worked. */
  async function change(work: () => Promise<unknown>, failed: string) {
    // A second change is dropped, not queued, and gives false without a toast.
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
    screen()!.flushSave(async () => {
      await files().rename(id, target)
      if (shown.value === id) {
        // Told before the pause ends, so that the next save goes to the new path. For a canvas
        // that isn't shown, renaming the file and reading the list again is enough.
        screen()!.followFile(target)
        shown.value = target
      }
      await refresh()
    })

  return {
    canvases,
    folders,
    shown,
    busy,
    loadError,
    // Asking for the canvas already shown opens nothing and still counts as success.
    show: (id: string) => change(async () => id !== shown.value && (await open(id)), '切换画布失败'),
    create: (folder = '') =>
      change(async () => {
        const { id } = await createCanvasFile(files(), folder)
        // Listed before it is opened: if opening fails, the new file is in the list while the
        // earlier canvas stays shown.
        await refresh()
        await open(id)
      }, '新增画布失败'),
    rename: ({ id, name }: CanvasListEntry, text: string) =>
      change(async () => {
        const wanted = checkCanvasName(text)
        // An unchanged name ends here as a success, with no save and no file touched.
        if (wanted !== name) await moveFile(id, canvasPath(folderOf(id), wanted))
      }, '重命名画布失败'),
    move: ({ id, name }: CanvasListEntry, text: string) =>
      change(async () => {
        const target = canvasPath(checkCanvasFolder(text), name)
        if (target !== id) await moveFile(id, target)
      }, '移动画布失败'),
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
        // The canvas to be removed leaves the screen first. If the other one can't be opened, the
        // error ends the change before any file is removed.
        if (shown.value === id) await open(other.id)
        await screen()!.flushSave(async () => {
          // Read inside the pause, after the switch above, so the removal is planned with the
          // nodes the remaining canvas holds now, including those that only an undo could bring
          // back.
          const openCanvas = { path: shown.value, nodes: screen()!.retainedNodes() }
          await files().removeCanvas(id, await planCanvasRemoval(files(), id, openCanvas))
        })
        await refresh()
      }, '删除画布失败'),
  }
}
