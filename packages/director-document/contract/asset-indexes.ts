/*
 * Defines two lists of a stage's assets and builds the one that can be derived from a scene. That
 * index is computed from the object list and checked before it is returned, while the external one
 * records registered files with their size and hash. Both refuse unknown keys.
 */
import { z } from 'zod'
import { listAssemblies } from '#director-document/edits/assemblies'
import { isGlbPath, type DirectorScene } from '#director-document/schema/scene'
import { textSchema } from '#director-document/schema/values'
import { freeRecordSchema, idSchema, momentSchema, revisionSchema, sha256Schema } from './fields.ts'

/**
 * In bytes: 200 MiB, or 209,715,200.
 */
export const LARGEST_EXTERNAL_ASSET = 200 * 1024 * 1024
export const MOST_EXTERNAL_ASSETS = 200

/**
 * A name may be empty here.
 */
const entryFields = { id: idSchema, name: z.string().max(160), kind: textSchema(80) }

/** The things on a stage: props as one, then loose objects. */
const directorAssetIndexSchema = z.strictObject({
  schemaVersion: z.literal(1),
  modelRevision: revisionSchema,
  assets: z
    .array(
      z.strictObject({
        ...entryFields,
        source: z.enum(['scene', 'builtin', 'workspace']),
        objectIds: z.array(idSchema).max(200),
        metadata: freeRecordSchema.optional(),
      }),
    )
    .max(200),
})

/** The models and panoramas that were registered for a stage, as they were then. */
export const directorExternalAssetIndexSchema = z.strictObject({
  schemaVersion: z.literal(1),
  assets: z
    .array(
      z.strictObject({
        ...entryFields,
        path: textSchema(500),
        revision: revisionSchema,
        mime: z.string().max(160),
        size: z.int().min(0).max(LARGEST_EXTERNAL_ASSET),
        sha256: sha256Schema,
        createdAt: momentSchema,
      }),
    )
    .max(MOST_EXTERNAL_ASSETS),
})

export type DirectorAssetIndex = z.infer<typeof directorAssetIndexSchema>
export type DirectorExternalAssetIndex = z.infer<typeof directorExternalAssetIndexSchema>
export type ExternalAsset = DirectorExternalAssetIndex['assets'][number]

/**
 * The kind alone isn't enough; the path must also pass as a GLB file.
 */
export const isModelAsset = ({ kind, path }: ExternalAsset) => kind === 'model' && isGlbPath(path)

/**
 * Each object lands in one row: members of an assembly through their prop, the others by
 * themselves.
 */
export function buildDirectorAssetIndex({ objectList }: DirectorScene, modelRevision: string) {
  const props = listAssemblies(objectList).map(({ id, name, objectIds, scale }) => ({
    id,
    name,
    kind: 'assembly',
    source: 'scene',
    objectIds,
    metadata: { scale },
  }))
  // An unnamed object is listed under its type.
  const loose = objectList
    .filter(({ assembly }) => !assembly)
    .map(({ halvixId, name, objType, position }) => ({
      id: halvixId,
      name: name || objType,
      kind: objType,
      source: 'scene',
      objectIds: [halvixId],
      metadata: { position },
    }))
  // Parsing throws when props and loose objects together exceed 200, so a long list is never cut
  // short silently.
  return directorAssetIndexSchema.parse({ schemaVersion: 1, modelRevision, assets: [...props, ...loose] })
}
