/*
 * Takes one registry through registering, patching, listing and refusing.
 */
import { expect, test } from 'vitest'
import { createRuntimeEntityRegistry } from './entity-registry.ts'

test('entities keep their place and their fields, and are found by owner and kind', () => {
  const entities = createRuntimeEntityRegistry()
  entities.register({ id: 7, ownerId: ' a ', kind: 'door', open: false })
  entities.register({ id: 'free', kind: 'door' })
  // The number 7 and the text "7" lead to the same entity.
  entities.patch('7', { open: true })
  expect(entities.list({ kind: 'door' })).toMatchObject([
    { id: '7', ownerId: 'a', open: true },
    { id: 'free' },
  ])
  // A null owner finds only the entity without one, and patching an unknown id gives null instead
  // of creating it.
  expect([entities.list({ ownerId: null }).length, entities.patch('nobody', {})]).toEqual([1, null])
  expect(() => entities.register({ id: 7 }, { replace: false })).toThrow('entity "7" is already registered')
  expect(() => entities.register({ id: ' ' })).toThrow('id must be a non-empty string or number')
})
