/*
 * Turns the text of a stage file into a checked document. The text is parsed as JSON, its version
 * is looked at, and then the schema validates the whole. Each of these failures is thrown as the
 * same error class with its own message, and callers need no other check before using the result.
 */
import { z } from 'zod'
import { isRecord } from '#contracts/json'
import { cameraAnchorListSchema } from './camera.ts'
import { storedPlanSchema } from './plan.ts'
import { defaultDirectorScene, directorSceneSchema } from './scene.ts'

export const directorDocumentSchema = z.strictObject({
  version: z.literal(1),
  anchors: cameraAnchorListSchema.optional(),
  scene: directorSceneSchema,
  plans: z.array(storedPlanSchema),
})

/** All that a stage's file holds. */
export type DirectorDocument = z.infer<typeof directorDocumentSchema>

export const emptyDirectorDocument = (): DirectorDocument => ({
  version: 1,
  scene: defaultDirectorScene(),
  plans: [],
})

/** A file that can't be used, and must stay as it is. The message is a key. */
export class DirectorDocumentError extends Error {
  override name = 'DirectorDocumentError'
}

export function parseDirectorDocument(value: unknown): DirectorDocument {
  // Comes before the schema, which would report a newer file as merely incomplete.
  if (isRecord(value) && Number.isInteger(value.version) && Number(value.version) > 1)
    throw new DirectorDocumentError('此导演台由更新版本创建，请更新应用后打开；原文件已保留')
  const { data, error: cause } = directorDocumentSchema.safeParse(value)
  // A document is an object, so `data` is missing only when validation failed.
  if (data) return data
  throw new DirectorDocumentError('导演台文件内容不完整或版本不兼容，请保留副本后更新应用，或从备份恢复', {
    cause,
  })
}

export function parseDirectorDocumentText(text: string) {
  let value: unknown
  // Covers the JSON step alone, so errors from the document check below keep their own message.
  try {
    value = JSON.parse(text)
  } catch (cause) {
    throw new DirectorDocumentError('导演台文件无法解析，请从备份恢复或重新导入有效副本；原文件已保留', {
      cause,
    })
  }
  return parseDirectorDocument(value)
}
