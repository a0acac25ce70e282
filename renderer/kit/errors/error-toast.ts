import { ElMessage } from 'element-plus'
import { h } from 'vue'
import { scopeSignal } from '#renderer/scope'
import { describeError } from './describe-error.ts'
import NodeError from './node-error.vue'

/** Shows a failure for a moment. */
export function showErrorToast(error: unknown, fallback: string) {
  const description = describeError(error, fallback)
  if (description) ElMessage.error({ message: description.message, grouping: true })
}

const open = new Set<string>()

/** Shows a failure until the user closes it, or leaves the project: for work that takes long, or costs credits. */
export function showNodeErrorNotice(error: unknown, fallback: string) {
  const description = describeError(error, fallback)
  const key = JSON.stringify([fallback, description])
  if (!description || open.has(key)) return
  open.add(key)
  const { close } = ElMessage({
    message: h(NodeError, description),
    duration: 0,
    showClose: true,
    onClose: () => open.delete(key),
  })
  scopeSignal().addEventListener('abort', close, { once: true })
}
