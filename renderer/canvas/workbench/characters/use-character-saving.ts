import { until } from '@vueuse/core'
import { ElMessage } from 'element-plus'
import { onScopeDispose, ref, watch } from 'vue'
import { msg } from '#contracts/i18n/message'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import {
  mergeCharacterAssets,
  updateCharacterAssetFile,
  type CharacterAsset,
  type CharacterAssetFile,
} from '#renderer/canvas/node-kit/characters/character-file'
import {
  collectCharacterGroups,
  describeCharacter,
  nodeImageFile,
  picturesOf,
  suggestCharacterName,
} from '#renderer/canvas/node-kit/characters/character-nodes'
import { announceCharacterChange, type CharacterImage } from '#renderer/characters'
import { createScopedWorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { askName, showErrorToast } from '#renderer/kit'
import { onPageSave } from '#renderer/page'

export type CharacterSaving = ReturnType<typeof useCharacterSaving>

export const askCharacterName = (title: string, name: string, signal: AbortSignal) =>
  askName({ title: translateUi(title), label: translateUi('角色名称'), name, longest: 80, signal })

/** Makes characters of pictures: those that the user chooses, and groups of the canvas that are marked as one. */
export function useCharacterSaving({ graph, id, directory, signal }: OpenCanvas) {
  const saving = ref(false)
  onScopeDispose(onPageSave(() => until(saving).toBe(false))) // who names one and leaves at once has saved it

  function store(
    characters: (Partial<CharacterAsset> & Pick<CharacterAsset, 'name' | 'images'>)[],
    keptAs?: (path: string) => void,
  ) {
    const now = new Date().toISOString()
    const items = characters.map(character => ({
      ...{ id: crypto.randomUUID(), description: '', canvasId: id(), groupId: '', ...character },
      createdAt: character.createdAt || now,
      updatedAt: now,
    }))
    const files = createScopedWorkspaceFileClient(directory())
    const add = (file: CharacterAssetFile) => mergeCharacterAssets(file, items, { keepStored: true })
    return updateCharacterAssetFile(directory(), files, add, keptAs)
  }

  /** Whether it was saved. */
  async function savePictures(images: CharacterImage[], suggestion: string, description = '') {
    const name = !saving.value && (await askCharacterName('存为角色', suggestion, signal()))
    if (!name) return false
    saving.value = true
    try {
      await store([{ name, description, images }], path =>
        ElMessage.warning(translateUi(msg`以前的角色文件已损坏，保留为 ${path}`)),
      )
      announceCharacterChange()
      ElMessage.success(translateUi('已存为角色'))
      return true
    } catch (error) {
      showErrorToast(error, '保存失败')
      return false
    } finally {
      saving.value = false
    }
  }

  function registerNodes(nodes: readonly GraphNode[]) {
    const present = nodes.flatMap(node => graph.findNode(node.id) ?? []).filter(nodeImageFile)
    const [first] = present
    if (first) void savePictures(picturesOf(present), suggestCharacterName(first), describeCharacter(first))
    else ElMessage.error(translateUi('请选择图片节点'))
  }

  let indexing = false
  async function indexGroups() {
    if (indexing || !id()) return
    const found = collectCharacterGroups(graph.nodes.value).filter(
      ({ name, images }) => name && images.length,
    )
    if (!found.length) return
    indexing = true
    try {
      await store(found.map(({ group, ...character }) => ({ ...character, id: group.id, groupId: group.id })))
      for (const { data } of found.flatMap(({ group }) => graph.findNode(group.id) ?? []))
        data.characterAsset = { ...Object(data.characterAsset), indexed: true }
    } catch {
      // nobody has asked for it, and the canvas's next change tries again
    }
    indexing = false
  }
  watch([id, () => graph.nodes.value.length], indexGroups)

  return { saving, savePictures, registerNodes }
}
