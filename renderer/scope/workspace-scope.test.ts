/*
 * Checks that late work, caches and request headers follow the page's account and project. The
 * scope is module state shared by all the tests, so each starts from a reset session.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  assertWorkspaceScope,
  getWorkspaceScope,
  normalizeWorkspaceOwner,
  onWorkspaceScopeReset,
  setWorkspaceProject,
  setWorkspaceSession,
  workInScope,
  workspaceOwnerHeaders,
  workspaceStorageKey,
} from './workspace-scope.ts'

beforeEach(() => setWorkspaceSession('', '', 'default'))

test('work that outlives its scope is cancelled, and passes again back home', async () => {
  setWorkspaceSession('user:1', 'token', 'one')
  const held = getWorkspaceScope()
  const work = workInScope()
  const reply = work.step(Promise.resolve('late'))
  // Switches before the awaited result gets its turn, so `step` finds another scope even though
  // the promise had already resolved.
  setWorkspaceProject('two')
  await expect(reply).rejects.toMatchObject({ status: 409, scopeChanged: true })
  expect(() => assertWorkspaceScope(held)).toThrow()
  // Scopes are compared by owner and project, not by identity, so coming back makes the same
  // `work` valid again.
  setWorkspaceProject('one')
  await expect(work.step(Promise.resolve('home'))).resolves.toBe('home')
})

test('caches are dropped once for each real change, whatever one of them does', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const dropped = vi.fn()
  const off = [
    onWorkspaceScopeReset(() => {
      throw new Error('broken cache')
    }),
    onWorkspaceScopeReset(dropped),
  ]
  // Owner and project both change here, yet listeners hear of it once.
  setWorkspaceSession('user:1', 'token', 'one')
  expect(dropped).toHaveBeenCalledTimes(1)
  setWorkspaceProject('one')
  // A new token for the same owner is no change of scope.
  setWorkspaceSession('user:1', 'new token')
  expect(dropped).toHaveBeenCalledTimes(1)
  setWorkspaceSession('user:2')
  expect(dropped).toHaveBeenCalledTimes(2)
  // The session reset before each test doesn't remove listeners, so they are taken off by hand.
  off.forEach(remove => remove())
})

test('a directory names its owner and project', () => {
  expect(workspaceStorageKey('quorvex:user:1', '')).toBe('quorvex:user:1')
  expect(workspaceStorageKey('user:1', 'film')).toBe('quorvex:user:1:film')
  setWorkspaceSession('user:1', 'token')
  expect(normalizeWorkspaceOwner('quorvex:user:1:film')).toBe('user:1')
  // `user:12` begins with the current owner's text, but no colon follows it, so it stays whole.
  expect(normalizeWorkspaceOwner('user:12')).toBe('user:12')
  expect(workspaceOwnerHeaders('quorvex:user:1:film')).toMatchObject({
    'x-workspace-owner': 'user:1',
    'x-csrf-token': 'token',
  })
  expect(() => workspaceOwnerHeaders('user:2')).toThrow(expect.objectContaining({ scopeChanged: true }))
})
