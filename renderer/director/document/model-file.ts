import { failure, statusOf } from '#contracts/errors'
import { buildDirectorAssetIndex } from '#director-document/contract/asset-indexes'
import { directorAssetIndexPath, directorModelPath } from '#director-document/contract/paths'
import { parseDirectorDocumentText, type DirectorDocument } from '#director-document/schema/document'
import type { WorkspaceFileClient } from '#renderer/files'

const UNCONFIRMED_SAVE = '保存结果未确认，请重新打开导演台检查'
const OVERTAKEN = '导演台模型已在其他页面修改，本次未覆盖；请重新打开导演台加载最新内容'

/**
 * A stage's file, and the revision of it that this page knows. `onLost` hears when the file may no longer be what the
 * page thinks: nothing should be written until it was read again.
 */
export function createModelFile(
  files: () => WorkspaceFileClient,
  nodeId: string,
  onLost: (reason: string) => void,
) {
  let known: { revision: string; text: string } | undefined

  function lose(reason: string) {
    onLost(reason)
    return failure(reason, 409)
  }

  /** The revision of a write whose answer never came, or was a refusal. */
  async function revisionAfter(error: unknown, text: string) {
    const status = statusOf(error) ?? 500
    if (status >= 400 && status < 500 && status !== 409) throw error
    if (status === 409 && known) throw lose(OVERTAKEN)
    const stored = await files()
      .readTextSnapshot(directorModelPath(nodeId))
      .catch(() => undefined)
    if (stored?.text === text) return stored.revision
    if (status !== 409) throw lose(UNCONFIRMED_SAVE)
    throw failure('节点目录已有不同的模型文件，未覆盖；请保留当前画布后检查模型文件', 409)
  }

  return {
    revision: () => known?.revision,
    holds: (document: DirectorDocument) => known?.text === JSON.stringify(document),
    forget: () => void (known = undefined),

    async read() {
      const stored = await files().readTextSnapshot(directorModelPath(nodeId))
      const document = parseDirectorDocumentText(stored.text)
      known = stored
      return document
    },

    async write(document: DirectorDocument) {
      const text = JSON.stringify(document)
      const revision = await files()
        .writeText(directorModelPath(nodeId), text, known?.revision ?? null)
        .catch((error: unknown) => revisionAfter(error, text))
      known = { revision, text }
    },

    /** The index is made from the document, and is made again with the next change. */
    async writeIndex({ scene }: DirectorDocument) {
      const path = directorAssetIndexPath(nodeId)
      try {
        const present = await files()
          .stat(path)
          .catch(() => undefined)
        await files().writeText(
          path,
          JSON.stringify(buildDirectorAssetIndex(scene, known!.revision)),
          present?.revision ?? null,
        )
      } catch (error) {
        console.warn('[director] asset index write failed', error)
      }
    },
  }
}
