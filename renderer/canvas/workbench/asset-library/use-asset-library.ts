import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { pause } from '#contracts/pause'
import { safeAssetName } from '#contracts/workspace/asset-name'
import { mayBeCanvas, mayBeLeft, nodeOf } from '#contracts/workspace/project-layout'
import { isInternalAssetPath, joinPath } from '#contracts/workspace/workspace-path'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { tellLeft, workOnFiles } from '#renderer/canvas/editing/file-work'
import { refuseCanvasFile } from '#renderer/canvas/node-kit/intake/refuse-canvas-file'
import { classifyMediaFile, withTrueType } from '#renderer/canvas/node-kit/media/media-kinds'
import {
  createScopedWorkspaceFileClient,
  createWorkspaceFileClient,
  type WorkspaceFileEntry,
  readFileHeader,
} from '#renderer/files'
import { showErrorToast } from '#renderer/kit'
import { useLang } from '#renderer/language'
import { withLength } from '#renderer/media'
import { currentScopeProject } from '#renderer/scope'
import { assetFilter } from './asset-rows.ts'
import {
  buildAssetTree,
  filesBelow,
  isListedAsset,
  ownFolders,
  type AssetFile,
  type AssetFolder,
} from './asset-tree.ts'
import { createAssetFolder } from './create-asset-folder.ts'
import { freePlaces } from './free-places.ts'
import { useAssetTags } from './use-asset-tags.ts'

export type AssetLibrary = ReturnType<typeof useAssetLibrary>

/** Files come in handfuls. */
const NEWS_MS = 200

/** The project's files as one canvas shows them. It holds nothing of its own: after every change it lists anew. */
export function useAssetLibrary({ graph, settings, directory }: OpenCanvas) {
  const files = () => createScopedWorkspaceFileClient(directory())
  const { locale } = useLang()
  const life = new AbortController()
  const { signal } = life
  onScopeDispose(() => life.abort())

  /** Absent until the first listing. */
  const root = shallowRef<AssetFolder>()
  /** The whole listing, also what isn't shown. */
  const inventory = shallowRef<WorkspaceFileEntry[]>([])
  const unreadable = ref(false)
  /** The folder that the user has chosen; empty for the root. */
  const current = ref('')
  const target = computed(() => (isInternalAssetPath(current.value) ? '' : current.value))
  const search = ref('')
  const uploading = ref(false)

  const tell = (error: unknown) => void (signal.aborted || showErrorToast(error, '素材操作失败'))

  /** By revision: whether that JSON file is a canvas. */
  let knownCanvases = new Map<string, boolean>()
  async function hiddenAmong(entries: readonly WorkspaceFileEntry[]) {
    const doubtful = entries.filter(entry => entry.type === 'file' && mayBeCanvas(entry.path))
    const known = new Map<string, boolean>()
    const hidden = new Set<string>()
    await Promise.all(
      doubtful.filter(isListedAsset).map(async ({ path, revision }) => {
        const isCanvas = knownCanvases.get(revision) ?? (await readFileHeader(files(), path))?.isCanvas
        if (isCanvas !== undefined) known.set(revision, isCanvas)
        if (isCanvas !== false) hidden.add(path)
      }),
    )
    knownCanvases = known
    return hidden
  }

  let loads = 0
  let loading: Promise<void> | undefined
  /** The latest call counts. What fails is told, and the tree stays as it was. */
  const reload = () => (loading = load())
  async function load() {
    const own = ++loads
    unreadable.value = false
    try {
      const { entries } = await files().list('', signal)
      const hidden = await hiddenAmong(entries)
      if (own !== loads) return
      const nodeLabel = (id: string) => graph.findNode(id)?.data.label
      inventory.value = entries
      root.value = buildAssetTree(entries, { hidden, nodeLabel, locale: locale.value })
    } catch (error) {
      if (own !== loads) return
      unreadable.value = true
      tell(error)
    }
  }
  let isDue = false
  /** For changes that come fast: one listing shows all that come together, and ends none that is on its way. */
  async function reloadSoon() {
    if (isDue) return
    isDue = true
    await pause(NEWS_MS)
    await loading
    isDue = false
    if (!signal.aborted) await reload()
  }

  const tags = useAssetTags({ reload, tell, signal })
  const passes = computed(() => assetFilter(search.value, tags.chosen.value))
  const allFiles = computed(() => (root.value ? filesBelow(root.value) : []))

  /** Of several files, those that can't be taken are named, and the others come, each in sight as soon as it is there. */
  async function upload(picked: readonly File[]) {
    if (!picked.length || uploading.value) return
    uploading.value = true
    const folder = target.value
    const client = createWorkspaceFileClient(directory(), currentScopeProject()) // it goes on elsewhere
    try {
      const place = await freePlaces(client)
      const left = await workOnFiles('正在上传', picked, async (given, work) => {
        await refuseCanvasFile(given)
        const file = await withTrueType(given)
        const { kind, mimeType } = classifyMediaFile(file)
        if (!kind) throw failure('不支持的文件类型')
        const whole = await withLength(file, work.signal)
        const content = whole.slice(0, whole.size, mimeType)
        const before = work.done
        const show = (percent: number) => (work.done = before + percent / 100)
        await place(joinPath(folder, safeAssetName(file.name, file.type)), path =>
          client.write(path, content, true, work.signal, show, { originalName: file.name }),
        )
      })
      tellLeft(left, (names, reason) => msg`未能上传 ${names}：${reason}`)
    } catch (error) {
      tell(error)
    }
    await reload()
    uploading.value = false
  }

  /** Gives its path. */
  async function createFolder(parent: string, name: string) {
    if (hasSlash(name)) throw failure('文件夹名称不能包含斜杠')
    const { folder } = await createAssetFolder(files(), joinPath(parent, name.trim()), signal)
    await reload()
    return folder
  }

  /** Also what a deleted node has left. Whether anything else needs it is found out when it is deleted. */
  const mayDelete = (path: string) =>
    !isInternalAssetPath(path) || (mayBeLeft(path) && !graph.findNode(nodeOf(path)))

  return {
    ...{ directory, files, signal, tell, reload, reloadSoon, upload, createFolder, mayDelete },
    ...{ root, inventory, unreadable, current, search, uploading, tags, passes },
    saveCopy: ({ path, revision }: AssetFile) => (settings.savedAsset = { path, revision }),
    /** Where uploads, new folders and saved copies go. */
    target,
    folders: computed(() => (root.value ? ownFolders(root.value) : [])),
    passing: computed(() => allFiles.value.filter(passes.value)),
  }
}

export const hasSlash = (name: string) => /[/\\]/.test(name)
