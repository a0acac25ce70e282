import { PhCube, PhLightbulb, PhPerson, PhStack, PhVideoCamera } from '@phosphor-icons/vue'
import { computed, ref, shallowReactive, watch, type Component } from 'vue'
import type { EditorStore } from '#renderer/director/editor/store/editor-store'
import { lightId } from '#renderer/director/editor/store/selection'
import { translateUi } from '#renderer/i18n'
import { entryMatches, lightLabels, outlineEntries, type OutlineEntry } from './outline-entries.ts'

export type OutlineRow = {
  id: string
  kind: 'camera' | 'light' | 'object' | 'part'
  name: string
  icon: Component
  hidden?: boolean
  /** Of a prop. */
  partCount?: number
  expanded?: boolean
  /** The prop that it is, or is a part of. */
  propId?: string
}

/** Cameras, lights and objects as the rows of a tree. */
export function useOutline({ host, state, anchors }: EditorStore) {
  const search = ref('')
  const expanded = shallowReactive(new Set<string>())
  const entries = computed(() => outlineEntries(host.scene.objectList, translateUi))
  watch(
    () => state.selectedObject?.assembly?.id,
    id => id && expanded.add(id),
    { immediate: true },
  )

  const rows = computed(() => {
    const query = search.value.trim().toLowerCase()
    const cameras = host.anchors.map((anchor): OutlineRow => ({
      id: anchor.id,
      kind: 'camera',
      name: state.nameOfAnchor(anchor),
      icon: PhVideoCamera,
    }))
    const lights = host.scene.sceneConfig.lights.map(({ type }, index): OutlineRow => ({
      id: lightId(index),
      kind: 'light',
      name: translateUi(lightLabels[type]),
      icon: PhLightbulb,
    }))
    const rowsOf = ({ id, name, type, hidden, parts }: OutlineEntry): OutlineRow[] => {
      if (!parts)
        return [{ id, kind: 'object', name, hidden, icon: type === 'mannequin' ? PhPerson : PhCube }]
      const open = expanded.has(id) || query !== ''
      return [
        {
          id,
          kind: 'object',
          name,
          hidden,
          icon: PhStack,
          partCount: parts.length,
          expanded: open,
          propId: id,
        },
        ...(open ? parts : []).map((part): OutlineRow => ({
          ...part,
          kind: 'part',
          icon: PhCube,
          propId: id,
        })),
      ]
    }
    return [
      ...[...cameras, ...lights].filter(({ name }) => name.toLowerCase().includes(query)),
      ...entries.value.filter(entry => entryMatches(entry, query, translateUi)).flatMap(rowsOf),
    ]
  })

  const isSelected = ({ id, kind }: OutlineRow) =>
    id === (kind === 'camera' ? state.selectedAnchor?.id : host.selectedObjectId)
  const expand = ({ propId }: OutlineRow, open: boolean) =>
    propId && (open ? expanded.add(propId) : expanded.delete(propId))

  function choose(row: OutlineRow) {
    if (state.selectionLocked) return
    if (row.kind === 'camera') anchors.select(row.id)
    else host.selectedObjectId = isSelected(row) ? '' : row.id
  }

  function onKeydown(event: KeyboardEvent, row: OutlineRow) {
    const item = event.currentTarget as HTMLElement
    const items = [...item.parentElement!.querySelectorAll<HTMLElement>('[role=treeitem]')]
    const step = (by: number) => items.at((items.indexOf(item) + by) % items.length)!.focus()
    const onward = !item.matches(':dir(rtl)')
    const turn = (open: boolean) => {
      if (!open && row.kind === 'part') items.find(({ dataset }) => dataset.treeId === row.propId)?.focus()
      expand(row, open)
    }
    const act = {
      ArrowDown: () => step(1),
      ArrowUp: () => step(-1),
      ArrowRight: () => turn(onward),
      ArrowLeft: () => turn(!onward),
      Enter: () => choose(row),
      ' ': () => choose(row),
    }[event.key]
    if (!act || event.target !== item) return
    event.preventDefault()
    act()
  }

  return {
    ...{ search, rows, isSelected, expand, choose, onKeydown },
    count: computed(() => entries.value.length + host.scene.sceneConfig.lights.length + host.anchors.length),
    /** The one row that Tab reaches. */
    reachable: computed(() => rows.value.find(isSelected) ?? rows.value[0]),
  }
}
