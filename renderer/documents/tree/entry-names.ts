import { knownMimeType } from '#contracts/media/file-extensions'
import { matchingFileExtensions } from '#renderer/documents/viewers/extension-list'
import { translateUi } from '#renderer/i18n'
import type { FileTreeEntry } from './tree-entries.ts'

export type Named = Pick<FileTreeEntry, 'type' | 'name'>

/** In bytes, as disks count them: a Chinese sign has three. */
const LONGEST_NAME = 255
/** "Take 2.1" and "Scene 1.2 the pier" have none. */
const ENDING = /\.(?!\d+$)[\w-]+$/

export const endingOf = ({ type, name }: Named) =>
  type === 'directory' ? '' : (ENDING.exec(name)?.[0] ?? '')

/** What is wrong with a name, if anything. */
export function validateEntryName(name: string, entry?: Named) {
  if (/^\.{0,2}$|[\\/\0]/.test(name)) return translateUi('请输入有效名称，不能包含斜杠')
  if (new TextEncoder().encode(name).length > LONGEST_NAME) return translateUi('名称太长，请缩短')
  return entry?.type === 'canvas' && !/\.json$/i.test(name)
    ? translateUi('画布文件须保留 .json 后缀')
    : undefined
}

/**
 * A file that gets a new name keeps its ending, unless the user has typed another: nothing could open it any more. The
 * end of "Mr.Fox" or "script.final" is none that files have. Input methods type "。md".
 */
export function withEnding(typed: string, former: Named) {
  if (former.type === 'directory') return typed
  const ending = endingOf(former)
  const name = typed.replace(/[。．](?=[a-z][a-z\d]*$)/i, '.')
  const hasOwn = isKnown(ending) ? isKnown(name) : ENDING.test(name)
  return hasOwn ? name : typed + ending
}

const isKnown = (name: string) =>
  ENDING.test(name) &&
  (knownMimeType(name) !== undefined || matchingFileExtensions({ kind: 'file', path: name }).length > 0)

/** The first name for a copy that is free. */
export function freeName({ type, name }: Named, taken: ReadonlySet<string>) {
  const dot = type === 'directory' ? -1 : name.lastIndexOf('.')
  const [stem, suffix] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
  let free = name
  for (let number = 1; taken.has(free); number++)
    free = `${stem} ${translateUi('副本')}${number > 1 ? ` ${number}` : ''}${suffix}`
  return free
}
