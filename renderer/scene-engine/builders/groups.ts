/*
 * Makes a named group, places it by its record and adds it to the parent; a missing or empty name
 * becomes 'newGroup'.
 */
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { Group, type Object3D } from 'three'
import { addRecordObject, applyRecordPlacement } from './placement.ts'

/** Empty: its children are the dispatch's to build. */
export function createGroupObject(record: ObjectRecord, parent: Object3D) {
  const group = new Group()
  group.name = String(record.name || 'newGroup')
  return addRecordObject(applyRecordPlacement(group, record), record, parent)
}
