import { ElMessage } from 'element-plus'
import { computed, onErrorCaptured, ref, watch } from 'vue'
import { messageOf } from '#contracts/errors'
import { ownMessage } from '#contracts/i18n/own-messages'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { kindBody, loadKindBody } from '#renderer/canvas/core/kinds/kind-bodies'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { isPluginType, pluginKinds } from '#renderer/canvas/core/kinds/plugin-kinds'
import { useNodeBodyState } from '#renderer/canvas/core/node/node-bodies'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { translateUi } from '#renderer/i18n'
import { describeError, isCancellation, showErrorToast } from '#renderer/kit'

const FAILED = '操作失败，请重试'

/** Whether an error was caught while the code of a component was being fetched. */
export const isLateCode = (during: string) => /async component loader|runtime-13$/.test(during)

/** In a node's host: what draws the node, or why nothing does. Whoever waits for the node hears of both. */
export function useNodeBody(graph: CanvasGraph, { id, type }: GraphNode) {
  const isPlugin = isPluginType(type)
  const reloadRemoteNode = useCanvasService('reloadRemoteNode')
  const loading = computed(() => pluginKinds.loads.has(type))
  const body = computed(() => (loading.value ? undefined : kindBody(type)))
  /** The body's own set-up has ended. */
  const ready = ref(false)
  /** Why the body, or its last reload, has failed. */
  const failed = ref('')
  const reloading = ref(false)

  const fault = computed(() =>
    loading.value ? '' : pluginReason(pluginKinds.errors.get(type)) || failed.value,
  )
  const mayCome = () => loading.value || (isPlugin ? pluginKinds.reading : findNodeKind(type))
  const error = computed(
    () =>
      fault.value || (body.value || mayCome() ? '' : translateUi('远程节点未加载，请确认插件已安装并启用')),
  )
  useNodeBodyState(graph, id, () => error.value || (ready.value ? '' : undefined))

  function begin() {
    ready.value = false
    failed.value = ''
  }
  function fail(thrown: unknown) {
    const reason = isPlugin ? pluginReason(thrown) : describeError(thrown, FAILED)?.message
    failed.value = reason || translateUi(FAILED)
  }
  watch(body, begin, { flush: 'sync' })
  if (!body.value) loadKindBody(type).catch(fail)

  // one notice for all nodes that fail alike; of a kind that is missing, the canvas tells
  watch(fault, message => message && ElMessage.error({ message, grouping: true, showClose: true }), {
    immediate: true,
  })

  onErrorCaptured((thrown, _, during) => {
    console.error(`远程节点 ${type} (${id}) 运行失败`, thrown)
    // what a press sets off can fail and leave the body as it was: so can the code of a tool, which is fetched again
    const isPress = /event handler|runtime-[56]$/.test(during)
    if (!isPress && (isPlugin || !isLateCode(during))) fail(thrown)
    else if (isPlugin && !isCancellation(thrown))
      ElMessage.error({ message: pluginReason(thrown) || translateUi(FAILED), grouping: true })
    else showErrorToast(thrown, FAILED)
    return false
  })

  async function reload() {
    reloading.value = true
    if (!isPlugin) begin()
    await (isPlugin ? reloadRemoteNode(type) : loadKindBody(type))?.catch(fail)
    reloading.value = false
  }

  return { isPlugin, body, error, ready, reloading, reload }
}

/** A plug-in's own words are shown as they are: they are all that its author has to go by. */
function pluginReason(thrown: unknown) {
  if (!thrown) return ''
  const text = messageOf(thrown)
  const own = ownMessage(text)
  return own ? translateUi(own) : text
}
