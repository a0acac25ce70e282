import { failure } from '#contracts/errors'
import { resolveMarkdownPath as resolvePath } from '#creative-core/markdown/markdown-path'
import { type WorkspaceFileClient, workspaceRefFromUrl } from '#renderer/files'
import { translateUi } from '#renderer/i18n'

export type DocumentFiles = Pick<WorkspaceFileClient, 'acquireUrl'>

/** The project file that a link means; none for web, mail and in-page links. Fails in the reader's language. */
export function resolveMarkdownPath(link: string, documentPath = '') {
  try {
    return resolvePath(link, documentPath)
  } catch (error) {
    throw new Error(translateUi(error instanceof URIError ? '文件路径无效' : (error as Error).message), {
      cause: error,
    })
  }
}

/** Shows a document's picture in an element, or says in its title why not. The answer lets go of it. */
export function loadMarkdownImage(
  image: HTMLImageElement,
  source: string,
  documentPath: string,
  files?: DocumentFiles,
): () => void {
  image.removeAttribute('src')
  const named = /^(https?:|\/)/i.test(source) && workspaceRefFromUrl(source)
  if (!named && /^https?:\/\//i.test(source)) {
    image.src = source
    return () => {}
  }
  try {
    const path = named ? source : resolveMarkdownPath(source, documentPath)
    if (!path || !files) throw failure(translateUi('当前宿主无法读取文档图片'))
    const { url, release } = files.acquireUrl(path)
    let wanted = true
    const fail = () => wanted && (image.title = translateUi('图片读取失败'))
    image.onerror = fail
    url.then(address => wanted && (image.src = address), fail)
    return () => {
      wanted = false
      release()
    }
  } catch (error) {
    image.title = (error as Error).message || translateUi('图片读取失败')
    return () => {}
  }
}
