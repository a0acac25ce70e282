// For the engine's tests.
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import type { Object3D } from 'three'
import { onTestFinished, vi } from 'vitest'
import { sceneLogger } from './logger.ts'

sceneLogger.info = () => {} // a test tells only what is wrong

/** The warnings from here to the test's end, each as one line. */
export function catchWarnings() {
  const lines: string[] = []
  const spy = vi
    .spyOn(sceneLogger, 'warn')
    .mockImplementation((...line) => void lines.push(line.map(String).join(' ')))
  onTestFinished(() => spy.mockRestore())
  return lines
}

/** The ids of a live tree, as "group(child child)". */
export function outline(root: Object3D): string {
  const describe = (object: Object3D) =>
    `${attachedRecordOf(object)?.halvixId ?? object.type}${object.children.length > 0 ? `(${outline(object)})` : ''}`
  return root.children
    .filter(child => !('isLight' in child))
    .map(describe)
    .join(' ')
}

export const box = (halvixId: string, fields = {}) => ({ objType: 'box', halvixId, ...fields })
