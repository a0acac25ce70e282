/*
 * Ties one canvas to the plug-in kinds for as long as its scope lives. The graph joins
 * `openGraphs`, where a reload looks for nodes to save and wires to drop, and its nodes get the
 * services for config and reload.
 */
import { ElMessage } from 'element-plus'
import { computed, onScopeDispose, watch } from 'vue'
import { msg } from '#contracts/i18n/message'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { kindBody } from '#renderer/canvas/core/kinds/kind-bodies'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { isPluginType, nodeConfig, pluginKindsSettled } from '#renderer/canvas/core/kinds/plugin-kinds'
import { provideCanvasServices } from '#renderer/canvas/core/services/use-canvas-service'
import { translateUi } from '#renderer/i18n'
import { openGraphs, reloadRemoteNode } from './load-plugin-kind.ts'

/** In a canvas's view: its nodes hear of reloads, and the user hears once of the kinds that no plug-in brings. */
export function usePluginNodes(graph: CanvasGraph, isShown: () => boolean) {
  openGraphs.add(graph)
  onScopeDispose(() => openGraphs.delete(graph))
  provideCanvasServices({ nodeConfig, reloadRemoteNode })

  const missing = computed(() => {
    // Empty until the kinds have settled, so a plug-in that is still loading is not reported as
    // missing.
    if (!isShown() || !pluginKindsSettled.value) return ''
    const types = [...new Set(graph.nodes.value.map(({ type }) => type))].filter(isPluginType)
    return types
      .filter(type => !findNodeKind(type) && !kindBody(type))
      .sort()
      .join(translateUi('、'))
  })
  // Holds the joined, sorted names, so the order of nodes makes no difference. The empty string is
  // in from the start and is not told; a set that grows by one type is told again, in full.
  const told = new Set([''])
  watch(missing, types => {
    if (told.has(types)) return
    told.add(types)
    const text = msg`画布里的 ${types} 需要先安装插件才能显示和编辑：设置 → 节点与工具 → 安装插件，选对应的 .umd.js。`
    ElMessage.warning({ message: translateUi(text), grouping: true, showClose: true, duration: 8000 })
  })
}
