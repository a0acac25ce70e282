import type { DraftAttachment } from '#renderer/agent-chat/drafts/conversation-draft'
import { createWorkspaceFileClient, ensureFolder } from '#renderer/files'

const FOLDER = 'assets/chat'

/** Stores a message's files in the project. Each is noted at once, so that a second try goes on from there. */
export async function uploadAttachments(
  message: { attachments: DraftAttachment[] },
  directory: string,
  signal: AbortSignal,
) {
  if (!message.attachments.some(({ file }) => file)) return
  const files = createWorkspaceFileClient(directory)
  await ensureFolder(files, FOLDER, signal)
  for (const [index, { name, mimeType, file }] of message.attachments.entries()) {
    if (!file) continue
    const path = `${FOLDER}/${crypto.randomUUID()}${/\.[a-z\d]{1,10}$/i.exec(name)?.[0].toLowerCase() ?? ''}`
    await files.write(path, file, true, signal, undefined, { originalName: name })
    message.attachments = message.attachments.with(index, { name, path, mimeType })
  }
}
