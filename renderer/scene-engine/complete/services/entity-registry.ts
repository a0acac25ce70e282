/*
 * Keeps records in a map under a trimmed text id, so 7 and " 7 " are one entity. Registering is
 * also the way to update: new fields are laid over the stored ones, and `patch` does the same for
 * ids that exist. Each update stores a new record, so one fetched earlier does not show later
 * changes.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { overlay } from '#renderer/scene-engine/basics/values'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    entityRegistry: RuntimeEntityRegistry
  }
}

export type RuntimeEntity = JsonRecord & {
  id: string
  ownerId: string | null
  kind: string | null
  metadata: object | null
}
export type RuntimeEntityRegistry = ReturnType<typeof createRuntimeEntityRegistry>

type Id = string | number

/** Where hosts and domains keep things of their own for as long as the scene lives. */
export function createRuntimeEntityRegistry() {
  const entities = new Map<string, RuntimeEntity>()
  // An unknown id gives null, but an empty or otherwise unusable one throws.
  const get = (id: Id) => entities.get(checkedId(id)) ?? null

  function register(record: JsonRecord, { replace = true } = {}) {
    if (!isRecord(record)) throw failure('record must be an object')
    const id = checkedId(record.id)
    if (!replace && entities.has(id)) throw failure(`entity "${id}" is already registered`)
    const { ownerId, kind, metadata, ...fields } = overlay(entities.get(id), record)
    const entity: RuntimeEntity = {
      ...fields,
      id,
      ownerId: checkedOwner(ownerId),
      kind: kind == null ? null : String(kind),
      metadata: typeof metadata === 'object' ? metadata : null,
    }
    // Setting an existing key keeps its place, so `list` stays in order of first registration.
    entities.set(id, entity)
    return entity
  }

  return {
    register,
    get,
    has: (id: Id) => get(id) !== null,
    // `id` comes last so that the changes cannot redirect the update to another entity.
    patch: (id: Id, changes: JsonRecord) => get(id) && register({ ...changes, id }),
    remove: (id: Id) => entities.delete(checkedId(id)),
    // A null `ownerId` asks for entities without an owner, while leaving it out asks for any; for
    // `kind`, null and absent both mean any.
    list: (filter: { ownerId?: Id | null; kind?: string | null } = {}) =>
      [...entities.values()].filter(
        ({ ownerId, kind }) =>
          (!('ownerId' in filter) || ownerId === checkedOwner(filter.ownerId)) &&
          (filter.kind == null || kind === String(filter.kind)),
      ),
    clear: () => entities.clear(),
    dispose: () => entities.clear(),
    get size() {
      return entities.size
    },
  }
}

const failure = (problem: string) => new Error(`RuntimeEntityRegistry: ${problem}`)

/**
 * Zero is an owner, "0"; null and the empty text mean none, but a text of blanks throws.
 */
const checkedOwner = (value: unknown) => (value == null || value === '' ? null : checkedId(value, 'ownerId'))

function checkedId(value: unknown, field = 'id') {
  const id = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
  if (!id) throw failure(`${field} must be a non-empty string or number`)
  return id
}
