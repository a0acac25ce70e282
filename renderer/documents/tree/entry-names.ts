import { translateUi } from '#renderer/i18n'
import type { FileTreeEntry } from './tree-entries.ts'

type Named = Pick<FileTreeEntry, 'type' | 'name'>

/** In bytes, as disks count them: a Chinese sign has three. A document may get its ending yet. */
const LONGEST_NAME = 255 - '.md'.length

/** What is wrong with a name, if anything. */
export function validateEntryName(name: string, entry?: Named) {
  if (/^\.{0,2}$|[\\/\0]/.test(name)) return translateUi('请输入有效名称，不能包含斜杠')
  if (new TextEncoder().encode(name).length > LONGEST_NAME) return translateUi('名称太长，请缩短')
  return entry?.type === 'canvas' && !/\.json$/i.test(name)
    ? translateUi('画布文件须保留 .json 后缀')
    : undefined
}

/** A new document without an ending is markdown. "Scene 1.2 the pier" has none, and input methods type "。md". */
export function withSuffix(typed: string) {
  const name = typed.replace(/[。．](?=[a-z][a-z\d]*$)/i, '.')
  return /\.(?!\d+$)[\w-]+$/.test(name) ? name : `${name}.md`
}

/** The first name for a copy that is free. */
export function freeName({ type, name }: Named, taken: ReadonlySet<string>) {
  const dot = type === 'directory' ? -1 : name.lastIndexOf('.')
  const [stem, suffix] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
  let free = name
  for (let number = 1; taken.has(free); number++)
    free = `${stem} ${translateUi('副本')}${number > 1 ? ` ${number}` : ''}${suffix}`
  return free
}
