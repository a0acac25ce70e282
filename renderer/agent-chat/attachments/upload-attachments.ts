import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { DraftAttachment } from '#renderer/agent-chat/drafts/conversation-draft'
import { ensureFolder, type WorkspaceFileClient } from '#renderer/files'
import { withLength } from '#renderer/media'
import { storedForm } from './attachment-rules.ts'

const FOLDER = 'assets/chat'

/**
 * Stores a message's files in the project, small ones first. Each is noted at once, so that a second try goes on from
 * there. Fails when one of them has gone with the page that held it: the message mustn't go without it unnoticed.
 */
export async function uploadAttachments(
  message: { attachments: DraftAttachment[] },
  files: Pick<WorkspaceFileClient, 'mkdir' | 'write'>,
  signal: AbortSignal,
) {
  const held = message.attachments.flatMap(({ file }) => file ?? []).toSorted((a, b) => a.size - b.size)
  if (held.length) await ensureFolder(files, FOLDER, signal)
  for (const file of held) {
    const { name, mimeType } = message.attachments.find(each => each.file === file)!
    const path = `${FOLDER}/${crypto.randomUUID()}${/\.[a-z\d]{1,10}$/i.exec(name)?.[0].toLowerCase() ?? ''}`
    try {
      await files.write(path, await storedForm(await withLength(file, signal)), true, signal, undefined, {
        originalName: name,
      })
    } catch (error) {
      throw (await isReadable(file)) ? error : notStored(name)
    }
    const stored = { name, path, mimeType }
    message.attachments = message.attachments.map(each => (each.file === file ? stored : each))
  }
  const gone = message.attachments.find(({ path }) => !path)
  if (gone) throw notStored(gone.name)
}

const notStored = (name: string) => failure(msg`“${name}”没有存下来，请移除后重新添加`)

/** The browser gives up a file that has been saved again, moved or deleted since it was chosen. */
const isReadable = (file: File) =>
  file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    )
