import { copyFile, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { WINDOWS_DOWNLOAD } from '#host/updates/app-manifest'
import { fileDigest } from '#runtime-core/file-digest'

export type Release = { version: string; build: number }

/** Writes beside the finished files what installed apps read to find them. */
export async function describeRelease(artifacts: string[], release: Release) {
  const files = (await Promise.all(artifacts.filter(isDownload).map(describeFile))).toSorted(zipFirst)
  if (!files[0]) return
  const folder = dirname(files[0].path)
  const installer = files.find(({ path }) => extname(path) === '.exe')
  await writeFile(join(folder, installer ? 'latest.yml' : 'latest-mac.yml'), description(files, release))
  if (installer) await copyFile(installer.path, join(folder, WINDOWS_DOWNLOAD))
}

type ReleaseFile = { path: string; sha512: string; size: number }

const isDownload = (path: string) => ['.zip', '.dmg', '.exe'].includes(extname(path))
const zipFirst = (a: ReleaseFile, b: ReleaseFile) =>
  Number(extname(b.path) === '.zip') - Number(extname(a.path) === '.zip')

async function describeFile(path: string): Promise<ReleaseFile> {
  return { path, sha512: await fileDigest(path, 'sha512', 'base64'), size: (await stat(path)).size }
}

/** The updater of Windows also wants the first file under `path`. */
const description = (files: ReleaseFile[], { version, build }: Release) => `version: ${version}
build: ${build}
files:
${files
  .map(
    ({ path, sha512, size }) => `  - url: ${encodeURIComponent(basename(path))}
    sha512: ${sha512}
    size: ${size}
`,
  )
  .join('')}path: ${encodeURIComponent(basename(files[0]!.path))}
sha512: ${files[0]!.sha512}
releaseDate: '${new Date().toISOString()}'
`
