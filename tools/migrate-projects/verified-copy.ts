// i18n-ignore-file: for the operator who moves a database
import { hash } from 'node:crypto'
import { lstat, mkdir, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { copyFileAtomic, flushFolder } from '#runtime-core/atomic-file'
import { hashFile } from '#workspace-core/contents/file-hash'
import { mediaPermissions, statusOf } from '#workspace-core/media-root'

/** Copies a file or folder so that it appears whole or not at all. Links and devices are left out. */
export async function copyWhole(from: string, to: string) {
  const temporary = temporaryOf(to)
  const { directory, file } = mediaPermissions()
  await rm(temporary, { recursive: true, force: true })
  await mkdir(dirname(to), { recursive: true, mode: directory })
  if ((await lstat(from)).isDirectory()) {
    const { folders, files } = await treeOf(from)
    for (const path of ['', ...folders])
      await mkdir(join(temporary, path), { recursive: true, mode: directory })
    for (const path of files) await copyFileAtomic(join(from, path), join(temporary, path), { mode: file })
  } else await copyFileAtomic(from, temporary, { mode: file })
  await rename(temporary, to)
  await flushFolder(dirname(to))
}

/** Half of a folder would differ from its copy, so it loses its name first. Gives false where nothing was left. */
export async function removeWhole(place: string) {
  const temporary = temporaryOf(place)
  const present = Boolean(await statusOf(place))
  if (present) await rename(place, temporary)
  await rm(temporary, { recursive: true, force: true })
  return present
}

/** The first way in which a copy differs from its source; undefined where it doesn't. */
export async function differenceOf(from: string, to: string) {
  if (!(await lstat(from)).isDirectory()) return fileDifference(from, to)
  const [source, copy] = [await treeOf(from), await treeOf(to)]
  const [folder] = source.folders.difference(copy.folders)
  if (folder) return `目标缺少目录 ${folder}`
  if (source.files.size !== copy.files.size)
    return `文件个数不一致（源 ${source.files.size} / 目标 ${copy.files.size}）`
  for (const path of source.files) {
    if (!copy.files.has(path)) return `目标缺少 ${path}`
    const difference = await fileDifference(join(from, path), join(to, path))
    if (difference) return `${path} ${difference}`
  }
  return undefined
}

async function fileDifference(from: string, to: string) {
  const [source, copy] = await Promise.all([hashFile(from), hashFile(to)])
  if (source.size !== copy.size) return `字节数不一致（源 ${source.size} / 目标 ${copy.size}）`
  return source.sha256 === copy.sha256 ? undefined : '内容校验不一致（sha256）'
}

async function treeOf(root: string) {
  const tree = { folders: new Set<string>(), files: new Set<string>() }
  for (const entry of await readdir(root, { recursive: true, withFileTypes: true })) {
    const path = relative(root, join(entry.parentPath, entry.name))
    if (entry.isDirectory()) tree.folders.add(path)
    else if (entry.isFile()) tree.files.add(path)
  }
  return tree
}

/** The same in every run, so that the next one clears away what a killed one left. */
const temporaryOf = (place: string) => join(dirname(place), `.tmp-${hash('sha256', place).slice(0, 16)}`)
