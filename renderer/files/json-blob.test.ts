/*
 * Checks that the JSON written piece by piece equals the text of JSON.stringify.
 */
import { expect, test } from 'vitest'
import { jsonBlob } from './json-blob.ts'

// The 9000 texts alone take 900,000 characters once escaped, so several portions of 200,000 are
// joined.
test.for([
  { name: 'nothing', value: {} },
  {
    name: 'gaps',
    value: { gone: undefined, 'a "key"': null, list: [undefined, [], { in: undefined }], none: [] },
  },
  {
    name: 'many portions',
    value: {
      canvas: { nodes: Array.from({ length: 9000 }, (_, id) => ({ id, text: '狐🦊\n'.repeat(20) })) },
    },
  },
])('$name is written as JSON.stringify writes it', async ({ value }) => {
  expect(await (await jsonBlob(value)).text()).toBe(JSON.stringify(value))
})
