/*
 * Checks that copying a whole canvas keeps what nodes store, drops their jobs, and renames ids
 * wherever they occur. The first test reads a small open canvas through copyWholeCanvas. The
 * second feeds random canvases straight to withNewIds and compares the result with a plain text
 * replacement of ids, so it needs no knowledge of the fields that hold them.
 */
import { expect, test, vi } from 'vitest'
import type { JsonRecord } from '#contracts/json'
import type { CanvasDocument, CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import { promptModelFromText, promptModelToText } from '#creative-core/prompt-model'
import { normalizeStoryboard } from '#creative-core/storyboard/storyboard-document'
import type { GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { GROUP_TYPE } from '#renderer/canvas/core/groups/group-frames'
import { nodeKinds } from '#renderer/canvas/core/kinds/node-kinds'
import { linkingFields } from '#renderer/canvas/core/node/node-fields'
import { useNodeBodyState } from '#renderer/canvas/core/node/node-bodies'
import { targetInputValues } from '#renderer/canvas/core/ports/data-flow'
import {
  promptModelWithReferences,
  promptReferenceItems,
} from '#renderer/canvas/core/ports/prompt-references'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { seededRandom, type Random } from '#tests/support/seeded-random'
import { copyWholeCanvas, withNewIds } from './copy-nodes.ts'

vi.stubGlobal('location', { origin: 'http://127.0.0.1' })

test('the copy of a canvas takes nodes without a body as they are stored, but for their jobs', async () => {
  // All these fields begin with "task", which is what the last check searches for in the whole
  // copy.
  const job = { taskRequestId: 'paid-once', taskOutputPath: 'a.png', taskExtraNodeIds: ['x'] }
  const nodes = [
    { ...textNode('hidden', 0, { prompt: 'one', ...job }), hidden: true },
    textNode('broken', 1, { prompt: 'two', ...job }),
  ]
  using canvas = openTestGraph(nodes, graph => {
    useNodeBodyState(graph, 'broken', () => 'no plug-in')
    return {}
  })
  const copy = await copyWholeCanvas(canvas.graph, AbortSignal.timeout(2000))
  expect(copy.nodes.map(({ data }) => data!.prompt)).toEqual(['one', 'two'])
  expect(JSON.stringify(copy)).not.toContain('task')
})

test('a copy of a whole canvas is the original with every id in it renamed', () => {
  // The fixed seed repeats the same choices on every run; only the ids differ.
  const random = seededRandom(7)
  for (let round = 0; round < 300; round++) {
    const canvas = randomCanvas(random)
    // Works on a clone, so that nothing changed in place can reach the canvas from which the
    // expected text is made.
    const copy = withNewIds(structuredClone(canvas))
    // Replacing in the JSON text also catches ids within keys and longer strings. This works
    // because the ids are UUIDs, so none is part of another.
    let expected = JSON.stringify(canvas)
    for (const list of ['nodes', 'edges'] as const)
      canvas[list].forEach(({ id }, index) => (expected = expected.replaceAll(id, copy[list][index]!.id)))
    for (const { data = {} } of copy.nodes)
      if (data.storyboard) Object.assign(data.storyboard, { revision: 'initial' }) // each board has its own
    expect(copy, `round ${round}`).toEqual(JSON.parse(expected))
  }
})

/** Nodes of all kinds, each with everything that can name others. */
function randomCanvas(random: Random): Pick<CanvasDocument, 'nodes' | 'edges'> {
  // The list must not be empty: the index would then find nothing, and the assertion would hide
  // it.
  const one = <T>(list: readonly T[]) => list[random(list.length)]!
  const group = { id: crypto.randomUUID(), type: GROUP_TYPE, position: { x: 0, y: 0 }, data: {} }
  // Gives 2 to 13 nodes if random(12) answers 0 to 11; kinds may repeat.
  const kinds = Array.from({ length: 2 + random(12) }, () => one(nodeKinds.value))
  const nodes = kinds.map(({ type, ports }) => ({
    id: crypto.randomUUID() as string,
    type,
    position: { x: random(900), y: 0 },
    ...(random(3) === 0 && { parentNode: group.id }),
    data: { handles: ports } as JsonRecord,
  }))
  // Each node sends out one wire, and its target may be the node itself. Some nodes therefore
  // receive several wires and others none.
  const edges = nodes.map(({ id: source }): CanvasEdge => {
    const ends = { source, sourceHandle: one(['image', 'video', 'text']), target: one(nodes).id }
    const data = { storyboardOwner: one(nodes).id, kind: 'video', key: 'shot' }
    return { id: crypto.randomUUID(), ...ends, targetHandle: 'in', data }
  })
  // A second pass, because the fields name nodes from the whole list and the prompts depend on the
  // finished edges.
  for (const node of nodes) {
    const names = namesOf(() => one(nodes).id)
    // A field that namesOf doesn't list becomes undefined. It vanishes from the expected JSON, and
    // toEqual ignores it in the copy, so such a field goes untested.
    for (const field of linkingFields(node.type)) node.data[field] = names[field]
    Object.assign(node.data, { storyboardBinding: names.storyboardBinding }, promptOf(node, nodes, edges))
    if (node.type === 'remote-storyboardNode') node.data.storyboard = names.storyboard
    if (node.type === 'remote-textNode')
      Object.assign(node.data, linkTo(one(nodes.filter(({ type }) => type === node.type)).id))
  }
  return { nodes: [group, ...nodes], edges }
}

/**
 * Asks for an id anew for each name, so the links of one node scatter over the canvas. Ids appear
 * here in several forms: plain, in a reference object, in an encoded key, and in a JSON string,
 * where a rename that only compares whole values would miss them.
 */
function namesOf(id: () => string): Record<string, unknown> {
  const key = encodeReferenceKey({ source: id(), sourceHandle: 'video' })
  const frame = JSON.stringify([id(), 'image'])
  const reference = { nodeId: id(), handle: 'video', role: 'prop' }
  const syncedReferences = [{ source: id(), sourceHandle: 'video', dataType: 'VIDEO' }]
  const output = { shot: { nodeId: id(), syncedPrompt: 'x', syncedReferences } }
  const blank = { type: 'Write', text: '' }
  return {
    clipTrims: { [key]: { start: 1, end: 2 } },
    sentFrom: id(),
    sentClips: [key],
    imageReferenceRoles: { [key]: 'face' },
    inpaintPromptModel: [[blank, { type: 'Mention', id: key, name: 'x' }, blank]],
    keyframes: [{ reference: frame, at: 1 }, { reference: 'x' }],
    pinnedFrames: { firstFrame: frame, lastFrame: null },
    segmentRemakeDraft: { source: reference },
    segmentRemakeHistory: [{ source: reference }],
    storyboardBinding: { owner: id(), kind: 'video', key: 'shot' },
    storyboard: normalizeStoryboard({
      sourceNodeId: id(),
      references: [reference],
      shots: [{ id: 'shot', references: [reference] }],
      images: output,
      videos: output,
      asideVideos: [{ ...output.shot, shots: ['shot'] }],
    }),
  }
}

/** What a copied text holds until it has its own file. */
const linkTo = (text: string) => ({
  textSnapshot: '[x](assets/gone/content.md)',
  textSnapshotPath: 'notes.md',
  textSnapshotPaths: { 'assets/gone/content.md': `assets/${text}/content.md` },
})

/** As a node keeps it: all that arrives, in some order, and a prompt that speaks of it. */
function promptOf({ id }: CanvasNode, nodes: readonly CanvasNode[], edges: readonly CanvasEdge[]) {
  // Numbered references are written first and then matched with what arrives. The prompt text is
  // derived from the finished model, so after renaming both must still agree.
  const findNode = (id: string) => nodes.find(node => node.id === id) as GraphNode | undefined
  const arriving = targetInputValues(id, 'in', findNode, edges as readonly object[] as GraphEdge[])
  const written = promptModelFromText('like {{ref 1}} or {{ref 2}}')
  const promptModel = promptModelWithReferences(written, promptReferenceItems(arriving))
  const referenceOrder = { in: arriving.map(encodeReferenceKey) }
  return { referenceOrder, promptModel, prompt: promptModelToText(promptModel) }
}
