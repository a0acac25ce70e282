/*
 * Works out from tool calls which files they touched, for a single call or for a whole turn. Only
 * successful calls count for a turn, and how their files are found depends on the tool: from its
 * path argument or answer, from the steps of an ffmpeg call, or from paths found in the text of a
 * result.
 */
import type { AgentToolCall } from '#contracts/agent/chat-message'
import { isRecord, trimmed } from '#contracts/json'
import { readToolCall } from '#renderer/agent-chat/tools/read-tool-call'
import { nodeFunction } from '#renderer/agent-chat/tools/tool-call-texts'
import { hasKnownExtension, parseFileReference, type AgentFileReference } from './file-references.ts'

const WRITERS = ['write', 'edit', 'writeWorkspaceFile', 'exportWorkspaceFile', 'importLocalFile']

/**
 * A lone dot is the directory itself, not a file in it.
 */
const onDevice = (path: string) => (path && path !== '.' ? { path, scope: 'device' as const } : undefined)
const inProject = (path: string) =>
  path ? { path: path.replace(/^\.\//, ''), scope: 'project' as const } : undefined

/** The file that a call reads or writes. */
export function toolCallFileReference(tool: AgentToolCall): AgentFileReference | undefined {
  const { args, payload } = readToolCall(tool)
  const [asked, answered] = [trimmed(args.path), trimmed(payload.path)]
  if (['read', 'write', 'edit', 'ls'].includes(tool.name)) return onDevice(asked)
  if (['readWorkspaceFile', 'writeWorkspaceFile'].includes(tool.name)) return inProject(asked)
  // The answer tells where the export went; without it, the project file that was exported stands
  // in.
  if (tool.name === 'exportWorkspaceFile') return onDevice(answered) ?? inProject(asked)
  if (tool.name === 'importLocalFile') return inProject(answered)
}

/** The files that these calls have written, each once. */
export function collectTurnFileReferences(tools: readonly AgentToolCall[], limit = 50) {
  const written = tools.filter(({ status }) => status === 'success').flatMap(writtenFiles)
  // The scope is part of the key, so plan.md in the project and a device file of the same path
  // stay two. A repeated file keeps its first place, and the limit counts what is left after that.
  return [...new Map(written.map(file => [`${file.scope}:${file.path}`, file])).values()].slice(0, limit)
}

function writtenFiles(tool: AgentToolCall): AgentFileReference[] {
  if (WRITERS.includes(tool.name)) return [toolCallFileReference(tool)].filter(file => file !== undefined)
  if (tool.name === 'ffmpeg') return mediaOutputs(tool)
  // Other functions may mention assets that they merely looked up.
  if (!/^(generate|process|export|save|create)/.test(nodeFunction(tool))) return []
  const { text, result } = readToolCall(tool)
  // Quotes and backslashes end a path, so one inside JSON, even escaped JSON, comes out without
  // its closing quote.
  const paths = (text || JSON.stringify(result)).match(/assets\/[^\s"'\\<>|?*]+/g) ?? []
  return paths.filter(hasKnownExtension).map(path => ({ path, scope: 'project' }))
}

/** Told by the call, since its result is mostly a log and cut short. A numbered series has no one name. */
function mediaOutputs(tool: AgentToolCall) {
  const { steps, operation } = readToolCall(tool).args
  // Steps may be a list or missing: flattening joins them with the operation, and what isn't a
  // record drops out.
  return [steps, operation]
    .flat()
    .filter(isRecord)
    .filter(({ method }) =>
      /^(output|addOutput|save|saveToFile|concat|concatenate|mergeToFile)$/.test(trimmed(method)),
    )
    .flatMap(({ args }) => parseFileReference(trimmed([args].flat()[0])) ?? [])
    .filter(({ path }) => !/%\d*d/.test(path))
}
