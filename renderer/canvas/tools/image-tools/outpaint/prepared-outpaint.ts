import { isRecord } from '#contracts/json'
import {
  isInternalAssetPath,
  isProtectedWorkspacePath,
  isWorkspacePath,
} from '#contracts/workspace/workspace-path'
import type { RegionConfig } from '#renderer/canvas/tools/image-tools/picture'
import type { OutpaintLayout } from './outpaint-layout.ts'

/** Kept by the node that shows the larger picture, as `preparedOutpaint`: all that ordering its new parts takes. */
export type PreparedOutpaint = {
  version: 1
  imagePath: string
  maskPath: string
  sourcePath: string
  imageRevision: string
  maskRevision: string
  geometry: OutpaintLayout
  imageBytes: number
  maskBytes: number
  config: RegionConfig
}

export function isPreparedOutpaint(value: unknown): value is PreparedOutpaint {
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.config) || !isRecord(value.geometry))
    return false
  const own = [value.imagePath, value.maskPath].every(
    path => isWorkspacePath(path) && isInternalAssetPath(path),
  )
  return own && isWorkspacePath(value.sourcePath) && !isProtectedWorkspacePath(value.sourcePath)
}
