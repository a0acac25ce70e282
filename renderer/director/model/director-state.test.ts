/*
 * Checks which animation is selected again after the user has been in the scene mode. Each case
 * loads a document with three plans into a real director state over stub files, replays some
 * selections, switches the mode to scene and back, and then asks for the last plan. The selection
 * passes through the state's watcher, which remembers the plan that was left.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, reactive } from 'vue'
import { newCameraPlan } from '#director-document/plans/plan-list'
import { emptyDirectorDocument } from '#director-document/schema/document'
import type { DirectorNodeData } from '#renderer/director/document/document-types'
import { useDirectorState } from './director-state.ts'
import type { DirectorSurroundings } from './director-surroundings.ts'

vi.mock('element-plus', async original => ({ ...(await original<object>()), ElMessage: { error() {} } }))

/**
 * A row holds a title, the node's initial data, the ids selected after loading, and the plan
 * expected at the end. An empty id is the base scene.
 */
const cases: [string, DirectorNodeData, chosen: string[], after: string][] = [
  ['the one that was open', { selectedPlanId: 'second' }, [], 'second'],
  ['the one that was open before the base scene', { selectedPlanId: 'first' }, [''], 'first'],
  ['the newest if none was ever open', {}, [], 'third'],
  ['the newest if the one that was open is gone', { lastPlanId: 'deleted' }, [], 'third'],
]
test.for(cases)('after blocking, an animation is open again: %s', async ([, fields, chosen, after]) => {
  const document = emptyDirectorDocument()
  document.plans = ['first', 'second', 'third'].map(id => ({
    ...newCameraPlan(document.scene.sceneConfig, id),
    id,
  }))
  const snapshot = { text: JSON.stringify(document), revision: '1' }
  const files = { readTextSnapshot: async () => snapshot, list: async () => ({ entries: [] }) }
  const data = reactive(fields)
  const surroundings = { nodeId: 'n', data, files: () => files } as unknown as DirectorSurroundings
  // The state registers a dispose hook and watchers, so it needs a scope that can be stopped at
  // the end.
  const scope = effectScope()
  const state = scope.run(() => useDirectorState(surroundings))!
  await state.loaded()
  // With 'first' open, selecting '' makes the watcher store 'first' as lastPlanId. It runs
  // synchronously, so no tick is awaited before the expectations.
  for (const id of chosen) data.selectedPlanId = id
  state.aiMode.value = 'scene'
  expect(data.selectedPlanId).toBe('')
  state.aiMode.value = 'animation'
  expect(data.selectedPlanId).toBe('') // who orders a new one begins with the scene
  state.showLastPlan()
  expect([data.selectedPlanId, state.aiMode.value]).toEqual([after, 'animation'])
  scope.stop()
})
