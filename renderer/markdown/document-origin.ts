import { isRecord, parseJson } from '#contracts/json'
import { hasUrlScheme, isWorkspacePath } from '#contracts/workspace/workspace-path'
import { currentScopeProject } from '#renderer/scope'

/** Beside the text and HTML that every program gets: the document that they were copied from. */
const FORMAT = 'application/x-quorvex-document'

export function writeOrigin(transfer: DataTransfer, path: string) {
  const piece = crypto.randomUUID()
  transfer.setData(FORMAT, JSON.stringify({ project: currentScopeProject(), path, piece }))
}

/** Browsers list a picture that is dragged within a text, or from one text to another, as a file, too. */
export const isOfDocument = (transfer: DataTransfer | null) => transfer?.types.includes(FORMAT) ?? false

/** No two that were copied have the same; empty for what comes from elsewhere. */
export const originOf = (transfer: DataTransfer | null) => transfer?.getData(FORMAT) ?? ''

/** The document that a text on the clipboard comes from. What it links to is none of another project's files. */
export function readOrigin(transfer: DataTransfer | null) {
  const origin = parseJson(originOf(transfer))
  if (!isRecord(origin) || origin.project !== currentScopeProject()) return
  return isWorkspacePath(origin.path) && !hasUrlScheme(origin.path) ? origin.path : undefined
}
