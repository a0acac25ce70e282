import { ElMessage } from 'element-plus'
import { computed, onScopeDispose, watch } from 'vue'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { elementPick } from '#renderer/canvas/node-kit/element-pick/element-pick'
import { referencePick, type ReferenceChoice } from '#renderer/canvas/node-kit/reference-pick'
import { translateUi } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'
import type { NodeReferences } from './use-node-references.ts'

/** Lets the user choose a node's references by clicking on other nodes. Ends when the node is left. */
export function useReferencePick(node: GraphNode, references: NodeReferences) {
  const graph = useCanvasGraph()
  const pick = referencePick(graph)
  const active = computed(() => pick.value?.nodeId === node.id)

  /** Each node once; one that is connected already can be let go. */
  function choices() {
    const connect = (key: string) => () => {
      try {
        references.connect(key)
      } catch (error) {
        showErrorToast(error, '添加参考失败')
      }
    }
    const free = references.candidates.value.map(
      ({ source, id }) => [source, { chosen: false, toggle: connect(id) }] as const,
    )
    const connected = references.references.value.map(
      reference => [reference.source, { chosen: true, toggle: () => references.remove(reference) }] as const,
    )
    return new Map<string, ReferenceChoice>([...free.toReversed(), ...connected.toReversed()]) // the first of a node's outputs wins
  }

  const stop = () => active.value && (pick.value = undefined)
  watch(
    () => active.value && choices(),
    found => found && (pick.value = { nodeId: node.id, choices: found }),
  )
  watch(() => node.selected, stop)
  onScopeDispose(stop)

  return {
    active,
    stop,
    toggle() {
      if (active.value) return stop()
      const found = choices()
      if (!found.size) return void ElMessage.info(translateUi('画布中暂无可引用素材'))
      elementPick(graph).end()
      pick.value = { nodeId: node.id, choices: found }
    },
  }
}
