/*
 * Chooses the viewer extension for a resource and loads it. The former viewer is tried first, then
 * the user's default for this kind of file, then a sole or first match, and the user is asked
 * where that settles nothing or a choice is wanted. A choice can be saved as the new default.
 */
import { computed } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { recordOf, type JsonRecord } from '#contracts/json'
import type { FileExtensionDescriptor } from '#contracts/plugins/file-extension'
import { canvasSettings, saveSettings, type AppSettings } from '#renderer/app-settings'
import { beginWork, type DocumentScope } from '#renderer/documents/document-scope'
import { suffixOf, type DocumentResource } from '#renderer/documents/resources'
import { listFileExtensions, matchingFileExtensions } from './extension-list.ts'
import { loadFileViewerExtension } from './load-viewer.ts'

export type OpenWithQuestion = { name: string; options: FileExtensionDescriptor[]; defaultId?: string }
export type OpenWithChoice = { id: string; makeDefault: boolean }

export type ViewerWish = {
  /** The viewer that showed it before. One that is gone gives way to the usual choice. */
  extensionId?: string
  /** Asks also where there is a default. */
  chooseViewer?: boolean
  /** Absent where nobody may be there to answer: then the first one has to do. */
  ask?: (question: OpenWithQuestion) => Promise<OpenWithChoice | undefined>
}

const defaultsOf = ({ fileExtensions }: AppSettings): JsonRecord => recordOf(fileExtensions)
const defaultFileExtensions = computed(() => defaultsOf(canvasSettings.value))

/** The loaded viewer for a resource; nothing when the user is asked, and cancels. */
export async function openPreferredFileViewer(
  scope: DocumentScope,
  resource: DocumentResource,
  { extensionId, chooseViewer, ask }: ViewerWish,
) {
  const { step } = beginWork(scope)
  async function openFileViewer(id: string) {
    const descriptor = matchingFileExtensions(resource).find(candidate => candidate.id === id)
    if (!descriptor) throw failure(msg`尚未启用支持此文件的扩展，请到插件市场安装或启用：${resource.label}`)
    return loadFileViewerExtension(descriptor, scope.host)
  }

  // Has to come first: the matching below reads the list of extensions that this call fetches.
  await step(listFileExtensions())
  // A former viewer that is gone or fails to load counts as none, and the usual choice follows.
  const before = extensionId && !chooseViewer && (await step(openFileViewer(extensionId).catch(() => {})))
  if (before) return before

  const options = matchingFileExtensions(resource)
  if (!options.length) throw failure(msg`没有能打开“${resource.label}”的编辑器`)
  // Defaults are kept by file suffix; resources that aren't files share one entry.
  const key = resource.kind === 'file' ? suffixOf(resource.path) : 'canvasNode'
  // A default whose extension no longer matches is ignored, not removed.
  const defaultId = options.find(({ id }) => id === defaultFileExtensions.value[key])?.id
  // Without ask the first option is taken, so ask is present wherever the question below is
  // reached.
  const settled = defaultId ?? ((options.length === 1 || !ask) && options[0]!.id)
  if (settled && !(chooseViewer && ask)) return openFileViewer(settled)

  const choice = await step(ask!({ name: resource.label, options, defaultId }))
  if (!choice) return undefined
  if (choice.makeDefault) {
    // Checked again because extensions may have changed while the question was open; a default
    // that can't open the file isn't saved.
    if (!matchingFileExtensions(resource).some(({ id }) => id === choice.id))
      throw failure('所选扩展未启用或不支持此文件类型')
    await step(saveSettings(settings => ({ fileExtensions: { ...defaultsOf(settings), [key]: choice.id } })))
  }
  return openFileViewer(choice.id)
}
