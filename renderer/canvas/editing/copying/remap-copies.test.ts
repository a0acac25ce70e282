/*
 * Checks how `remapCopies` rewrites copied nodes in place. Both tests share one id map, in which
 * `image` and `video` were copied while `other` was not, so each can show what changes to the
 * copy's id and what stays. The first looks at fields that name other nodes, the second at a
 * prompt whose numbered references depend on the edges that reach the copy.
 */
import { expect, test } from 'vitest'
import type { CanvasNode } from '#creative-core/canvas-document'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import { remapCopies } from './remap-copies.ts'

const scope = { owner: 'u', project: 'p', defaultProject: 'p' }
const newIds = new Map([
  ['image', 'image2'],
  ['video', 'video2'],
])
const key = (source: string) => encodeReferenceKey({ source, sourceHandle: 'image' })
const frame = (node: string) => JSON.stringify([node, 'image'])
const copy = (id: string, type: string, data: CanvasNode['data']) => ({
  id,
  type,
  position: { x: 0, y: 0 },
  data,
})

test('copies speak of what was copied with them, and of others as before', () => {
  // The data still speaks of the old ids, though the node has its new one. A reference that is no
  // key (`x`) and an empty entry (`null`) must come through unchanged.
  const video = copy('video2', 'remote-videoGenerationNode', {
    keyframes: [
      { reference: frame('image'), at: 1 },
      { reference: frame('other') },
      { reference: 'x' },
      null,
    ],
    pinnedFrames: { firstFrame: frame('image'), lastFrame: null },
    segmentRemakeRun: {},
    segmentRemakeDraft: { source: { nodeId: 'video' } },
    imageReferenceRoles: { [key('image')]: 'face', [key('other')]: 'place' },
  })
  remapCopies({ nodes: [video], edges: [], newIds }, scope)
  expect(video.data).toEqual({
    keyframes: [
      { reference: frame('image2'), at: 1 },
      { reference: frame('other') },
      { reference: 'x' },
      null,
    ],
    pinnedFrames: { firstFrame: frame('image2'), lastFrame: null },
    segmentRemakeDraft: { source: { nodeId: 'video2' } },
    imageReferenceRoles: { [key('image2')]: 'face', [key('other')]: 'place' },
  })
})

test('the references of a copied prompt are numbered by what arrives at the copy', () => {
  const handles = (type: string, id: string) => [{ id, type, dataType: 'IMAGE' }]
  const image = (id: string) => copy(id, 'remote-imageNode', { handles: handles('source', 'image') })
  // `gone` has no edge to the copy, so it drops out of the order. That leaves `other` first and
  // `image2` second, which makes `{{ref 2}}` mean `image2`.
  const video = copy('video2', 'remote-imageGenerationNode', {
    handles: handles('target', 'in'),
    referenceOrder: { in: [key('gone'), key('other'), key('image')] },
    promptModel: [[{ type: 'Write', text: 'like {{ref 2}}' }]],
  })
  const wire = (source: string) => ({
    id: source,
    source,
    sourceHandle: 'image',
    target: 'video2',
    targetHandle: 'in',
  })
  const copies = { nodes: [image('image2'), video], edges: [wire('image2'), wire('other')], newIds }
  // `other` is no copy, so it is handed over as a node already on the canvas; its edge could not
  // be resolved to a value otherwise.
  remapCopies(copies, scope, [image('other') as object as GraphNode])
  expect(video.data).toMatchObject({
    referenceOrder: { in: [key('other'), key('image2')] },
    prompt: 'like {{ref 2}}',
  })
  expect(JSON.stringify(video.data!.promptModel)).toContain(key('image2'))
})
