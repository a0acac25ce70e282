/*
 * Checks which nodes lateFrame lets wait for their body, looking only at whether a frame size
 * comes back and not at its numbers.
 */
import { expect, test } from 'vitest'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import type { NodeData } from '#renderer/canvas/core/node/node-data'
import { lateFrame } from './late-frames.ts'

/**
 * The ports are taken from the kind itself, so the comparison in lateFrame passes by default.
 * Overrides are spread last: an explicit undefined for mediaPixels removes the size, and an empty
 * handles list stays a list, so it is compared with the kind's ports instead of being replaced by
 * them.
 */
const picture = (data: Partial<NodeData> = {}) => ({
  type: 'remote-imageNode',
  data: {
    handles: findNodeKind('remote-imageNode')!.ports,
    mediaPixels: { width: 640, height: 360 },
    outputs: { image: { dataType: 'IMAGE', value: { url: 'a.png', mimeType: 'image/png' } } },
    ...data,
  } as NodeData,
})
const text = (data: NodeData) => ({ type: 'remote-textNode', data })

test.for([
  { name: 'a picture', node: picture(), waits: true },
  { name: 'a text with its file', node: text({ textPath: 'assets/a/content.md' }), waits: true },
  { name: 'a picture with a job to follow', node: picture({ taskRequestId: 'job' }), waits: false },
  { name: 'a picture of unknown size', node: picture({ mediaPixels: undefined }), waits: false },
  { name: 'one with ports of an earlier version', node: picture({ handles: [] }), waits: false },
  { name: 'a text that is yet to get its file', node: text({}), waits: false },
  { name: 'a plug-in’s', node: { type: 'remote-plugNode', data: {} }, waits: false },
])('can do without its body or not: $name', ({ node, waits }) => {
  expect(lateFrame(node) !== undefined).toBe(waits)
})
