/*
 * Builds the catalogue that describes the scene commands to agents. The rows hold what is written
 * by hand: op, summary, argument notes and example arguments. The map at the end adds what can be
 * derived, namely the mode that commandExecuteMode gives for the op and the envelope around the
 * example. The registry takes this list as its default and looks specs up by op, so a row reaches
 * its listing only if a handler is registered under the same name. Nothing here runs a command or
 * checks arguments.
 */
import { COMMAND_ENVELOPE_VERSION as v, commandExecuteMode } from './command-result.ts'
import type { SceneCommandSpec } from './registry.ts'

/**
 * A row leaves out mode and narrows example to the bare arguments, because both are completed in
 * the map below. That way the op is written once per row, and neither the example's envelope nor
 * the mode can disagree with it.
 */
type Row = Omit<SceneCommandSpec, 'mode' | 'example'> & { example: Record<string, unknown> }

/**
 * Shared so that the id argument reads alike in the object and material commands. It has no full
 * stop because object.reconcile goes on from it with a semicolon to say that the id may be
 * omitted.
 */
const ID = 'halvixId of the object'

/**
 * The op must equal the handler's key exactly, since the registry compares the two untrimmed, and
 * of two rows with the same op it would take the first. The example holds arguments only: the
 * camera.fit row's { target: 'scene' } becomes { v, op: 'camera.fit', args: { target: 'scene' } }.
 * A command without arguments still needs empty objects, as scene.list has, so that its args are
 * {} and not undefined. The notes under args are prose for the reader, so a changed handler needs
 * its note changed by hand. A microDslExample is optional and passes through as written.
 */
const ROWS: Row[] = [
  {
    op: 'scene.load',
    summary: "Load a scene document into the context's runtime.",
    args: {
      json: "Document with worldInfo and/or objectList; the context's document unless given.",
      sync: 'true: use the synchronous loader.',
      options: 'createJsonScene options.',
    },
    example: { sync: true, json: { worldInfo: { boxModelList: [] } } },
  },
  {
    op: 'scene.validate',
    summary: "Check a scene document's structure without a live scene.",
    args: { json: "Document to check; the context's document unless given." },
    example: {
      json: { worldInfo: { boxModelList: [{ geometry: { width: 1, height: 1, depth: 1 } }] } },
    },
    microDslExample: 'scene.validate',
  },
  {
    op: 'scene.applyPatch',
    summary: 'Apply an RFC 6902 patch to a scene document; no live runtime needed.',
    args: {
      json: "Document to patch; the context's document unless given.",
      patch: 'List of add, replace and remove operations.',
    },
    example: { patch: [{ op: 'replace', path: '/objectList/0/name', value: 'lamp' }] },
  },
  {
    op: 'scene.export',
    summary: 'Export the live scene as a standard scene document.',
    args: { format: 'Only "standard".', options: 'sceneToStandardJson options.' },
    example: { format: 'standard' },
  },
  {
    op: 'scene.list',
    summary: 'List the deployable objects with id, name and objType.',
    args: {},
    example: {},
    microDslExample: 'scene.list',
  },
  {
    op: 'object.add',
    summary:
      "Deploy one object record into the scene. For an assembly, add the group with its halvixId first, then its parts with parent set to the group's id.",
    args: {
      descriptor: 'Object record with objType.',
      parent: 'halvixId of the parent, such as the assembly group; omit it for the scene root.',
      options: 'addObjectFromDescriptor options.',
    },
    example: {
      descriptor: { objType: 'box', geometry: { width: 1, height: 1, depth: 1 } },
      parent: 'assembly-1',
    },
    microDslExample:
      'object.add descriptor={"objType":"box","geometry":{"width":1,"height":1,"depth":1}} parent=assembly-1',
  },
  {
    op: 'object.remove',
    summary: 'Remove an object by its halvixId.',
    args: { id: ID, options: 'removeObjectById options.' },
    example: { id: 'box-1' },
    microDslExample: 'object.remove id=box-1',
  },
  {
    op: 'object.patch',
    summary: 'Patch a record with a nested partial, or set one path of it.',
    args: {
      id: ID,
      partial: 'Nested partial record; nested fields that it omits are kept.',
      path: 'Dot path for setObjectPath, used without partial.',
      value: 'Value for path.',
      options: 'Mutation options.',
    },
    example: { id: 'box-1', partial: { position: { x: 2 } } },
    microDslExample: 'object.patch id=box-1 path=geometry.height value=3',
  },
  {
    op: 'object.get',
    summary: 'Read a record, or a path within it.',
    args: { id: ID, path: 'Dot path or JSON Pointer; omit it for the whole record.' },
    example: { id: 'box-1', path: 'position' },
  },
  {
    op: 'object.reconcile',
    summary: 'Write live position, rotation and scale back into the records.',
    args: { id: `${ID}; omit it for all deployable objects.`, options: 'markBindingDirty.' },
    example: { id: 'box-1' },
    microDslExample: 'object.reconcile id=box-1',
  },
  {
    op: 'material.patch',
    summary: 'Patch material fields of one object, such as colour, texture URL and opacity.',
    args: {
      id: ID,
      partial: "Fields of the record's material.",
      options: 'object.patch options, such as deferAsync and markBindingDirty.',
    },
    example: { id: 'box-1', partial: { color: '#3e63dd' } },
    microDslExample: 'material.patch id=box-1 partial={"color":"#3e63dd"}',
  },
  {
    op: 'camera.fit',
    summary: 'Fit the perspective camera and its orbit controls to the scene or to one object.',
    args: {
      target: '"scene" (default), "id", or "selection", which needs the context option selectionId.',
      id: ID,
      aspectHints: 'Aspect hints of an editor viewport.',
      viewDirection: 'From the target towards the camera, as {x, y, z}.',
    },
    example: { target: 'scene' },
    microDslExample: 'camera.fit target=scene',
  },
]

/** The catalogue for agents, in the order in which they need it. */
export const SCENE_COMMAND_SPECS: SceneCommandSpec[] = ROWS.map(({ example, ...row }) => ({
  ...row,
  mode: commandExecuteMode(row.op),
  example: { v, op: row.op, args: example },
}))
