/*
 * Checks how a relative path or a file address becomes a project path, and when that path counts
 * as the document's own.
 */
import { expect, test } from 'vitest'
import { workspaceFileReference, type ReferenceScope } from './workspace-reference.ts'

const scope: ReferenceScope = { owner: 'u1', project: 'default', defaultProject: 'default' }
const page = { ...scope, origin: 'http://127.0.0.1:9000' }
const route = '/api/imagine/workspace/files'

// A relative path is in scope whatever the project. An address with an empty `project` means the
// default one, so `project=&v=3` still matches. Local mode ignores the owner but needs an origin
// in the scope, which is why the row without one gives false.
test.each<[string, ReferenceScope | undefined, boolean]>([
  ['img/a.png', { ...scope, project: 'other' }, true],
  [`${route}?path=a.png`, scope, true],
  [`${route}?path=a.png`, undefined, true],
  [`${route}?path=a.png&project=&v=3`, scope, true],
  [`${route}?path=a.png&project=other`, scope, false],
  [`${route}?path=a.png&owner=u2`, scope, false],
  [`${route}?path=a.png&owner=u2`, { ...page, ownerMode: 'local' }, true],
  [`${route}?path=a.png`, { ...scope, ownerMode: 'local' }, false],
  [`${page.origin}${route}?path=a.png`, page, true],
  [`http://elsewhere.example${route}?path=a.png`, page, false],
  [`//elsewhere.example${route}?path=a.png`, page, false],
])('%s is a reference (%#)', (value, within, sameScope) => {
  expect(workspaceFileReference(value, within)).toEqual({
    path: value.startsWith('img') ? 'img/a.png' : 'a.png',
    sameScope,
  })
})

test('the path of an address is decoded as a form field', () => {
  expect(workspaceFileReference(`${route}?path=%E5%9B%BE+1%2Fa.png`, scope)?.path).toBe('图 1/a.png')
})

// "c:tmp/a.png" would pass as a workspace path, but its start reads as a URL scheme, so it is
// parsed as an address and fails on the route.
test.each([
  ['', '  ', null, 7, 'c:tmp/a.png', 'http://[', 'https://example.com/a.png', '/a.png', '../a.png'],
  [
    `${route}`,
    `${route}/?path=a.png`,
    `${route}?path=a%2F..%2Fb`,
    `${route}?path=%2Fetc`,
    `${route}?path=_blobs%2Fx`,
  ],
])('none of these is a reference', (...values) => {
  expect(values.filter(value => workspaceFileReference(value, page))).toEqual([])
})
