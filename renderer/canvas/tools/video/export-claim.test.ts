/*
 * Checks that an export's claim on a node is exclusive, is followed reactively and can be given up
 * only by its holder.
 */
import { expect, test } from 'vitest'
import { computed, reactive, ref } from 'vue'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { claimMediaExport, mediaExportProgress } from './export-claim.ts'

test('a node has one export at a time, which its body follows and its copies lack', () => {
  const node = reactive({ id: 'a' }) as GraphNode
  const shown = computed(() => mediaExportProgress(node))
  const percent = ref(0)
  expect(shown.value).toBeUndefined()

  const first = claimMediaExport(node, () => percent.value)
  // Spreading copies enumerable properties, and the claim isn't one.
  expect([shown.value, mediaExportProgress({ ...node })]).toEqual([0, undefined])
  percent.value = 42
  expect(shown.value).toBe(42)
  expect(() => claimMediaExport(node, () => 0)).toThrow('该节点正在导出')
  first.finish()
  expect(shown.value).toBeUndefined()

  const second = claimMediaExport(node, () => 7)
  // A late second `finish` must not release the claim that came after it.
  first.finish()
  expect([first.owns(), second.owns(), shown.value]).toEqual([false, true, 7])
})
