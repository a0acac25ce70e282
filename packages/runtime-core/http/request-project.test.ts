/*
 * Checks which project a handler sees through its async scope, with bare objects in place of real
 * requests.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { expect, test } from 'vitest'
import { currentProject, withRequestProject, withWorkspaceProject } from './request-project.ts'

const response = {} as ServerResponse
const request = (url: string, project?: string) =>
  ({
    url,
    headers: project === undefined ? {} : { 'x-workspace-project': project },
  }) as unknown as IncomingMessage

// Names are trimmed before they are compared, so ` p1 ` and `p1` agree. `//` has no question mark,
// so it is never parsed as an address.
test.each([
  ['/api/x', undefined, ''],
  ['/api/x?project=%20p1', undefined, 'p1'],
  ['/api/x?project=p1', ' p1 ', 'p1'],
  ['//', 'p1', 'p1'],
])('%s with header %s works in "%s"', async (url, header, project) => {
  const handler = withRequestProject(async () => {
    await null
    return currentProject()
  })
  expect(await handler(request(url, header), response)).toBe(project)
})

test('contradicting names fail only where the project matters', () => {
  const twoNames = request('/?project=p2', 'p1')
  expect(withRequestProject(() => 'fine')(twoNames, response)).toBe('fine')
  expect(() => withRequestProject(currentProject)(twoNames, response)).toThrow('请求的工作区项目不一致')
  // The inner scope replaces the outer one together with its stored error, so `currentProject` has
  // nothing to throw.
  expect(withRequestProject(() => withWorkspaceProject('p3', currentProject))(twoNames, response)).toBe('p3')
  expect(currentProject()).toBe('')
})
