/*
 * Keeps the tag catalog, the chosen filter and two stacks of tagging steps in line with the
 * server. Catalog changes come back as a full list that `adopt` takes over. Tagging a file, undo
 * and redo all go through `assign`, which sends one side of a step and moves it between the stacks
 * only on success, then reloads the library.
 */
import { ref, shallowReactive, shallowRef } from 'vue'
import { assetTagsApi } from '#contracts/api/assets'
import type { AssetTag } from '#contracts/workspace/asset-tags'
import { translateUi } from '#renderer/i18n'
import { askName, askToDelete } from '#renderer/kit'
import { ask } from '#renderer/requests'
import { workInScope } from '#renderer/scope'
import type { AssetFile } from './asset-tree.ts'

export type AssetTags = ReturnType<typeof useAssetTags>

type Library = { reload: () => Promise<void>; tell: (error: unknown) => void; signal: AbortSignal }
/** One change of one file's tags. `tagRevision` is the last that this page has seen of that file. */
type TagStep = { path: string; revision: string; tagRevision: string; before: string[]; after: string[] }

export const tagLabel = ({ label, builtin }: AssetTag) => (builtin ? translateUi(label) : label)
export const toggled = (ids: readonly string[], id: string) =>
  ids.includes(id) ? ids.filter(other => other !== id) : [...ids, id]

/** The project's tags, those that the library is filtered by, and an undo of their own for tagging files. */
export function useAssetTags({ reload, tell, signal }: Library) {
  const work = workInScope()
  const options = { query: { project: work.scope.project }, signal, work }

  /** Absent while it can't be read: then the library has no tags at all. */
  const catalog = shallowRef<AssetTag[]>()
  const chosen = shallowRef<string[]>([])
  const busy = ref(false)
  const undoList = shallowReactive<TagStep[]>([])
  const redoList = shallowReactive<TagStep[]>([])

  function adopt(reply?: { tags: AssetTag[] }) {
    catalog.value = reply?.tags
    // A tag gone from the catalog must leave the filter too. Without a reply the catalog is absent
    // and the filter becomes empty.
    chosen.value = chosen.value.filter(id => catalog.value?.some(tag => tag.id === id))
  }

  async function name(title: string, tag?: AssetTag) {
    const texts = { title: translateUi(title), label: translateUi('名称') }
    const label = await askName({ ...texts, name: tag?.label, longest: 40, signal })
    const operation = tag ? 'rename' : 'create'
    if (label) await ask(assetTagsApi.change, { operation, id: tag?.id, label }, options).then(adopt, tell)
  }

  async function remove({ id, label }: AssetTag) {
    if (!(await askToDelete({ title: translateUi('删除标签'), message: label, signal }))) return
    try {
      adopt(await ask(assetTagsApi.change, { operation: 'remove', id }, options))
      // Recorded steps hold whole lists of tag ids, and could bring the removed one back.
      undoList.length = redoList.length = 0
      await reload()
    } catch (error) {
      tell(error)
    }
  }

  async function assign(step: TagStep | undefined, side: 'before' | 'after', done: (step: TagStep) => void) {
    // An empty stack gives no step, and a file without a revision can't be guarded; both end here
    // silently.
    if (!step?.revision || busy.value) return
    busy.value = true
    try {
      const { path, revision, tagRevision } = step
      const tagged = { operation: 'assign' as const, path, revision, tagRevision, tags: step[side] }
      const reply = await ask(assetTagsApi.assign, tagged, options)
      // Must run before the loop: it puts this step on a stack, where the loop then finds it and
      // renews its revision too.
      done(step)
      // Other steps for the same file would otherwise be sent with a tag revision that this change
      // has replaced, so a second undo in a row would carry an outdated one.
      for (const other of [...undoList, ...redoList])
        if (other.path === path) other.tagRevision = reply.tagRevision
    } catch (error) {
      tell(error)
    }
    // Also after a failure, and before `busy` ends, so the next toggle builds on freshly listed
    // tags.
    await reload()
    busy.value = false
  }

  return {
    ...{ catalog, chosen, busy, undoList, redoList, remove },
    // A failed load isn't told; it just leaves the library without tags.
    load: () => ask(assetTagsApi.list, {}, options).then(adopt, () => adopt()),
    create: () => name('新建标签'),
    rename: (tag: AssetTag) => name('重命名', tag),
    // With tags `a`, toggling `b` records before `a` and after `a, b`; undo sends the first, redo
    // the second. A new toggle empties the redo stack.
    toggle: ({ path, revision, tagRevision = '', tags: before = [] }: AssetFile, id: string) =>
      assign({ path, revision, tagRevision, before, after: toggled(before, id) }, 'after', step => {
        undoList.push(step)
        redoList.length = 0
      }),
    undo: () => assign(undoList.at(-1), 'before', () => redoList.push(undoList.pop()!)),
    redo: () => assign(redoList.at(-1), 'after', () => undoList.push(redoList.pop()!)),
  }
}
