import { DIRECTOR_REVISION_CONFLICT, type PendingDirectorCommand } from '#director-document/contract/commands'
import { appendDirectorJournalEntry, writePendingDirectorCommand } from '#director-document/contract/journal'
import { pendingJournalFolder } from '#director-document/contract/paths'
import type { DirectorDocument } from '#director-document/schema/document'
import type { WorkspaceFileClient } from '#renderer/files'
import { postDirectorCommand } from './director-client.ts'

/** Gets a commit its receipt and its journal file. The commit stands without either. */
export async function logCommand(
  files: WorkspaceFileClient,
  pending: PendingDirectorCommand,
  document: DirectorDocument,
) {
  const { command, resultRevision: revision } = pending
  const { id: commandId, nodeId, baseRevision } = command
  if (!(await postDirectorCommand(pending).catch(() => undefined))) {
    await writePendingDirectorCommand(files, nodeId, pending)
    console.warn('[director] server command receipt unavailable; pending command stored for recovery')
  }
  const result = { commandId, status: 'accepted' as const, baseRevision, revision }
  await appendDirectorJournalEntry({ files, nodeId, command, result, document }).catch(error =>
    console.warn('[director] command journal write failed', error),
  )
}

/** Posts again what got no receipt. A command that the document has left behind can never get one, and goes too. */
export async function replayPendingDirectorCommands(files: WorkspaceFileClient, nodeId: string) {
  const folder = pendingJournalFolder(nodeId)
  const { entries } = await files.list(folder).catch(() => ({ entries: [] }))
  for (const { path, type } of entries) {
    if (type !== 'file' || !path.startsWith(`${folder}/`) || !path.endsWith('.json')) continue
    try {
      const { command, resultRevision } = (await files.readJson(path)) as PendingDirectorCommand
      const settled = await postDirectorCommand({
        command,
        resultRevision: String(resultRevision ?? ''),
      }).catch((error: { code?: string }) => error.code === DIRECTOR_REVISION_CONFLICT)
      if (settled) await files.discard(path)
    } catch {
      continue // it stays for the next load
    }
  }
}
