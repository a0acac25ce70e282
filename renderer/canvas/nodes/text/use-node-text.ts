import { computed } from 'vue'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'

/** The node's text, which is also what it passes on. */
export function useNodeText({ node, outputs }: NodeContext) {
  const stored = outputs.text?.value
  const snapshot = node.data.textSnapshot
  outputs.text = {
    dataType: 'STRING',
    value: typeof snapshot === 'string' ? snapshot : typeof stored === 'string' ? stored : '',
  }
  return computed({
    get: () => String(outputs.text?.value ?? ''),
    set(value) {
      outputs.text = { dataType: 'STRING', value }
      if ('textSnapshot' in node.data) node.data.textSnapshot = value
    },
  })
}
