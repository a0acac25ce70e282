import type { JsonRecord } from '#contracts/json'
import type { DocumentScope } from '#renderer/documents/document-scope'
import type { DocumentEditContext, OpenDocument } from '#renderer/documents/editing/open-document'
import type { DocumentLocation } from '#renderer/documents/resources'
import { copyText } from '#renderer/kit'
import { tellPage } from '#renderer/page'
import { fileExtensionConfig, saveFileExtensionConfig } from './extension-list.ts'

/** The one property of every view, built in or installed. Installed scripts rely on its names. */
export type ExtensionContext = Readonly<DocumentEditContext> & ReturnType<typeof additionsFor>

export type TabView = {
  isActive: () => boolean
  location: () => DocumentLocation | undefined
  /** Aborts when the tab goes away. */
  signal: AbortSignal
  /** The view has added, written or removed files. */
  onFileChange: () => void
}

export const OPEN_FILE_EVENT = 'quorvex:ext-open-file'

export function createExtensionContext(scope: DocumentScope, document: OpenDocument, view: TabView) {
  const { context } = document
  const added = additionsFor(scope, document.extension.id, view)
  for (const name of Object.keys(context) as (keyof DocumentEditContext)[])
    Object.defineProperty(added, name, { enumerable: true, get: () => context[name] })
  return added as ExtensionContext
}

function additionsFor(scope: DocumentScope, extensionId: string, view: TabView) {
  return {
    /** The tab is seen. */
    get active() {
      return view.isActive()
    },
    get location() {
      return view.location()
    },
    get config() {
      return fileExtensionConfig(extensionId)
    },
    files: extensionFiles(scope, view),
    async saveConfig(config: JsonRecord) {
      scope.signal.throwIfAborted()
      await saveFileExtensionConfig(extensionId, config)
    },
    writeClipboardText: copyText,
    async openFile(path: string) {
      scope.signal.throwIfAborted()
      tellPage(OPEN_FILE_EVENT, { directory: scope.directory, path })
    },
  }
}

function extensionFiles({ files, host }: DocumentScope, { signal, onFileChange }: TabView) {
  const told =
    <Args extends unknown[], Result>(change: (...args: Args) => Promise<Result>) =>
    (...args: Args) =>
      change(...args).finally(onFileChange)
  const { list, readText, readJson, acquireUrl } = files
  return {
    ...{ list, readText, readJson, acquireUrl },
    read: async (path: string) => (await files.read(path, signal)).arrayBuffer(),
    write: told((path: string, data: string | Blob | BufferSource, exclusive?: boolean, own?: AbortSignal) =>
      files.write(
        path,
        typeof data === 'string' || data instanceof Blob ? data : new Blob([data]),
        exclusive,
        own,
      ),
    ),
    writeJson: told(files.writeJson),
    rename: told((from: string, to: string) => files.rename(from, to, signal)),
    /** The copy of a canvas gets nodes of its own. */
    copy: told((from: string, to: string) => host.copyFiles(from, to, signal)),
    remove: told((path: string, recursive?: boolean) => files.remove(path, recursive, signal)),
    mkdir: told((path: string) => files.mkdir(path, signal)),
  }
}
