import { knownMimeType, mediaKindOf } from '#contracts/media/file-extensions'

/** A file that the agent names: in the open project, or anywhere on the user's device. */
export type AgentFileReference = { path: string; scope: 'device' | 'project' }

const OTHER_FILES =
  /\.(md|markdown|txt|json|csv|srt|vtt|ass|pdf|docx?|xlsx?|pptx?|html?|css|[jt]sx?|vue|py|sh|ya?ml|toml|zip|glb|gltf|fbx|obj|blend|psd)$/i

const DEVICE_PATH = /^(~[/\\]|[A-Za-z]:[/\\]|\/(Users|Volumes|home|private|tmp|var|opt|Applications)\/)/
/** An address, a way out of the project, or code. */
const NO_PROJECT_PATH = /^([a-z][a-z\d+.-]*:|[\\/#@])|(^|[/\\])\.\.([/\\]|$)|[(){}=;]/i

/** The file that a text is the path of, if it is nothing else. */
export function parseFileReference(text: string): AgentFileReference | undefined {
  const written = text.trim().replace(/^file:\/\//i, '')
  if (!written || written.length > 1024 || /[\0-\x1f<>|"*?`]/.test(written)) return
  const path = written.replace(/:\d+(:\d+)?$/, '')
  if (DEVICE_PATH.test(path)) return { path, scope: 'device' }
  if (!NO_PROJECT_PATH.test(path) && hasKnownExtension(path))
    return { path: path.replace(/^\.\//, ''), scope: 'project' }
}

export const mediaKindOfPath = (path: string) => mediaKindOf(knownMimeType(path))

export const isMediaReference = ({ path }: AgentFileReference) => mediaKindOfPath(path) !== undefined

export const hasKnownExtension = (path: string) =>
  mediaKindOfPath(path) !== undefined || OTHER_FILES.test(path)

export const fileBaseName = (path: string) => path.split(/[/\\]/).findLast(Boolean) ?? path
