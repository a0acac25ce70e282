/*
 * Checks which nodes the list shows, in what order and how deep, for several filters and folded
 * groups.
 */
import { expect, test } from 'vitest'
import { nodeEntries, type NodeFilter } from './node-entries.ts'

/**
 * An id that starts with 'g' makes a group, unless the node has a parent.
 */
const node = (id: string, parentNode?: string, more = {}) => ({
  id,
  type: parentNode === undefined && id.startsWith('g') ? 'canvasGroup' : 'remote-textNode',
  position: { x: 0, y: 0 },
  parentNode,
  data: { label: id, ...more },
})
/**
 * 'a' stands before its group on purpose: the list must put 'g1' first.
 */
const nodes = [
  node('a', 'g1', { rating: 3 }),
  node('g1'),
  node('b', undefined, { rating: 3.5 }),
  { ...node('c'), hidden: true },
]

const everything = { text: '', kind: '', rating: 0 }
/**
 * Entries are written as ids with one dash per level, so '-a' lies in a group.
 */
const list = (filter: Partial<NodeFilter>, folded: string[] = []) =>
  nodeEntries(nodes, { ...everything, ...filter }, new Set(folded), ({ data }) => data.label).map(
    entry => '-'.repeat(entry.depth) + entry.node.id,
  )

// With 3 stars asked for, 3.5 doesn't match, while 'g1' stays without a rating because its member
// does.
test.each<[string, ...Parameters<typeof list>, string[]]>([
  ['groups come before their members, hidden nodes not at all', {}, [], ['g1', '-a', 'b']],
  ['a folded group hides its members', {}, ['g1'], ['g1', 'b']],
  ['but not those that are looked for', { text: ' A ' }, ['g1'], ['g1', '-a']],
  ['only whole stars count', { rating: 3 }, [], ['g1', '-a']],
  ['by kind', { kind: 'group' }, [], ['g1']],
])('%s', (_name, filter, folded, expected) => {
  expect(list(filter, folded)).toEqual(expected)
})
