/*
 * Reads project pictures in a form that a model takes. readWorkspaceImage checks the path, the
 * size and the leading bytes, and either passes the file on untouched or has a smaller preview
 * made. The inspectImage tool uses it directly for a single path, where a failure reaches the
 * caller, and through viewImages for several, where an unreadable picture is only marked.
 */
import { createReadStream } from 'node:fs'
import { buffer } from 'node:stream/consumers'
import type { ExecutableAgentTool, ToolContentPart } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import { imageMimeFromBytes } from '#contracts/media/image-type'
import { hasUrlScheme, isWorkspacePath } from '#contracts/workspace/workspace-path'
import { createMediaPreview, MEDIA_PREVIEW_MIME } from '#media-core/media-preview'
import {
  imagePart,
  type LocatedFile,
  type MediaSource,
  onDisk,
  reviewResult,
  textPart,
} from './model-media.ts'
import { workspaceImageToolDefinition } from './tool-texts.ts'

/** What every model that sees takes as it is. */
export const MODEL_IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']

/**
 * Holds for a file passed on as it is and for a finished preview alike.
 */
const MODEL_IMAGE_BYTES = 2 * 1024 * 1024
const LARGEST_SOURCE = 64 * 1024 * 1024

export const isProjectPath = (path: unknown): path is string => isWorkspacePath(path) && !hasUrlScheme(path)

/** A project's picture for a model: a small one of a common kind as it is, any other as a JPEG. */
export async function readWorkspaceImage(source: MediaSource, path: unknown) {
  const { workspaceFiles, signal } = source
  if (!isProjectPath(path)) throw failure('请选择当前工作区里的图片')
  signal?.throwIfAborted()
  const file = await workspaceFiles.locate(path)
  if (file.size > LARGEST_SOURCE) throw failure('文件超过允许的读取大小', 413)
  // The end of a read stream is inclusive, so this reads at most 2 MiB. For a file within that
  // limit the head is the whole picture; for a larger one it serves only to tell the type.
  const head = file.bytes ?? (await buffer(createReadStream(file.diskPath!, { end: MODEL_IMAGE_BYTES - 1 })))
  const type = imageMimeFromBytes(head)
  if (!type) throw failure('请使用 PNG、JPEG、WebP 或其他常用图片格式')
  // The size test also keeps a cut-off head from being sent as a picture.
  if (MODEL_IMAGE_TYPES.includes(type) && file.size <= MODEL_IMAGE_BYTES) return imagePart(head, type)

  const preview = await previewOf(source, file)
  if (preview.length > MODEL_IMAGE_BYTES) throw failure('图片预览超过模型输入大小，请使用较小的图片', 413)
  return imagePart(preview, MEDIA_PREVIEW_MIME)
}

async function previewOf({ ensureMediaTools, signal }: MediaSource, file: LocatedFile) {
  try {
    // The tools are waited for only here, so a small picture of a common kind is read without
    // them.
    await ensureMediaTools?.()
    return await onDisk(file, path => createMediaPreview(path, { maxDimension: 1600, signal }))
  } catch (cause) {
    // Comes first, so that a cancelled call isn't told as a damaged picture.
    signal?.throwIfAborted()
    throw failure('图片预览读取失败，请检查原图或改用 PNG、JPEG', 422, { cause })
  }
}

/** Nothing for a picture that can't be read: the others are still worth seeing. */
const imageIfReadable = (source: MediaSource, path: unknown) =>
  readWorkspaceImage(source, path).catch(() => void source.signal?.throwIfAborted())

/** Several pictures, each after its path. */
export async function viewImages(source: MediaSource, paths: string[]) {
  const items = []
  const parts: ToolContentPart[] = []
  for (const path of paths) {
    const image = await imageIfReadable(source, path)
    // Each path gets an item, in the order asked for, while only a picture that was read adds
    // parts.
    items.push(image ? { path, mimeType: image.mimeType, viewed: true } : { path, viewed: false })
    if (image) parts.push(textPart(JSON.stringify({ path })), image)
  }
  return { items, parts }
}

/** `inspectImage`. */
export function createWorkspaceImageTool(given: MediaSource): ExecutableAgentTool {
  return {
    ...workspaceImageToolDefinition,
    async execute({ path, paths }, { signal = given.signal } = {}) {
      const source = { ...given, signal }
      if (paths === undefined) {
        const image = await readWorkspaceImage(source, path)
        return reviewResult({ path, mimeType: image.mimeType }, [image])
      }
      // Giving both path and paths leaves the list empty, which the next test refuses together
      // with repeats and more than four.
      const list = path === undefined && Array.isArray(paths) ? paths : []
      if (!list.length || list.length > 4 || new Set(list).size < list.length || !list.every(isWorkspacePath))
        throw failure('请选择 1–4 张不同的项目图片')
      const { items, parts } = await viewImages(source, list)
      return reviewResult({ items }, parts)
    },
  }
}
