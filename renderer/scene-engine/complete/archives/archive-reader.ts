// A scene or an object in one zip file, with the files that it uses.
import { isRecord, type JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import {
  finite,
  jsonCopy,
  kindKey,
  recordOf,
  trimmed,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import { ARCHIVES, extensionOf } from '#renderer/scene-engine/complete/models/model-files'
import {
  archiveError,
  isZipSignature,
  normalizeArchivePath,
  readArchiveBytes,
  unpack,
  type ArchiveInput,
  type ArchiveMembers,
} from './archive-files.ts'

export type MissingAssetPolicy = 'warn' | 'error'
export type HvzManifest = ReturnType<typeof normalizeHvzManifest>
type ParseOptions = { missingAssetPolicy?: unknown; onWarning?: (message: string) => void }

const MANIFEST = 'manifest.json'
const DEFAULT_ENTRY = 'scene.json'
const PACK_SCHEME = 'pack://'

/** The entry, in which each file of the archive has an address. `dispose` ends these addresses. */
export async function parseHvzArchiveForScene(input: ArchiveInput, options: ParseOptions = {}) {
  const { members, manifest, entryPath, entry } = await readHvzArchive(input)
  const pool = createObjectUrlPool()
  const missing: string[] = []
  // The caller's choice goes before the manifest's. It must be exactly 'error', whereas the
  // manifest's value has been normalised by then.
  const isStrict = (options.missingAssetPolicy ?? manifest.missingAssetPolicy) === 'error'
  // Called once per reference, so a file used twice gets two addresses, and a missing one is
  // listed and reported twice. Returning undefined tells the resolver to keep the reference as it
  // is.
  const urlOf = (path: string) => {
    const bytes = members.get(path)
    if (bytes) return pool.add(bytes)
    missing.push(path)
    const problem = `missing pack resource: ${path}`
    if (isStrict) throw archiveError(problem)
    ;(options.onWarning ?? sceneLogger.warn)(`[archive] ${problem}`)
  }
  try {
    // Resolving writes into the records, so it works on a copy. It must also be finished before
    // the count of addresses is taken below.
    const payload = resolvePackReferences(jsonCopy(entry), urlOf)
    return {
      ...{ payload, manifest, entryPath, missing },
      entryKind: manifest.entryKind,
      objectUrlCount: pool.size(),
      dispose: pool.dispose,
    }
  } catch (error) {
    // In strict mode the failure may come after some addresses were made. The caller never gets a
    // `dispose` for them, and unrevoked they would hold their bytes until the page closes.
    pool.dispose()
    throw error
  }
}

/**
 * Creates no addresses, so there is nothing to dispose of afterwards.
 */
export async function inspectHvzArchiveEntry(input: ArchiveInput) {
  const { manifest, entryPath, entry } = await readHvzArchive(input)
  return { manifest, entryPath, entryKind: manifest.entryKind, payload: entry }
}

/** By its name, else by its first bytes. */
export async function isHvzLike(input: ArchiveInput) {
  if (typeof input === 'string' && /^\s*[{[]/.test(input)) return false
  // Judging by the name comes first, since it spares reading or fetching the whole input.
  if (typeof input === 'string' && ARCHIVES.has(extensionOf(input))) return true
  try {
    // Input that cannot be read, such as a failed download, ends in the catch and counts as no
    // archive.
    return isZipSignature((await readArchiveBytes(input)).subarray(0, 4))
  } catch {
    return false
  }
}

/**
 * Accepts any value and fills the gaps, so an empty manifest means 'scene.json' as the entry,
 * version 1 and mere warnings. The entry path is normalised like the names of the members, else
 * './scenes/main.json' would never be found among them. A '..' in it throws.
 */
function normalizeHvzManifest(written: unknown) {
  const { format, version, entry, missingAssetPolicy, entryKind, ...rest } = recordOf(written)
  const note = (key: string) => (typeof rest[key] === 'string' ? rest[key] : undefined)
  return withoutUndefined({
    format: trimmed(format) || 'halvix-archive',
    version: finite(version) ?? 1,
    entry: normalizeArchivePath(trimmed(entry) || DEFAULT_ENTRY),
    missingAssetPolicy: (kindKey(missingAssetPolicy) === 'error' ? 'error' : 'warn') as MissingAssetPolicy,
    entryKind: kindKey(entryKind) === 'object' ? 'object' : 'scene',
    ...{ createdAt: note('createdAt'), generator: note('generator'), notes: note('notes') },
  })
}

/**
 * Remembers each address it gives out, since a blob's address keeps its bytes alive until it is
 * revoked. Clearing the set makes a second `dispose` do nothing.
 */
function createObjectUrlPool() {
  const urls = new Set<string>()
  return {
    add(bytes: Uint8Array<ArrayBuffer>) {
      if (typeof URL.createObjectURL !== 'function')
        throw archiveError('object URLs are not available in the current environment')
      const url = URL.createObjectURL(new Blob([bytes]))
      urls.add(url)
      return url
    },
    dispose() {
      for (const url of urls) URL.revokeObjectURL(url)
      urls.clear()
    },
    size: () => urls.size,
  }
}

async function readHvzArchive(input: ArchiveInput) {
  const members = unpack(await readArchiveBytes(input))
  // A missing manifest is fine and gives the defaults, but one with broken JSON stops the reading.
  const manifest = normalizeHvzManifest(
    members.has(MANIFEST) ? parseMember(members, MANIFEST, 'manifest') : {},
  )
  // If the manifest names an entry that is not there, 'scene.json' is tried before giving up.
  const entryPath = [manifest.entry, DEFAULT_ENTRY].find(path => members.has(path))
  if (!entryPath) throw archiveError('no valid entry found (manifest.entry / scene.json)')
  return { members, manifest, entryPath, entry: parseMember(members, entryPath, 'entry') }
}

function parseMember(members: ArchiveMembers, path: string, role: string): unknown {
  try {
    // The decoder drops a leading byte order mark, which JSON.parse would reject.
    return JSON.parse(new TextDecoder().decode(members.get(path)))
  } catch (error) {
    throw archiveError(`invalid JSON in ${role} (${path}): ${(error as Error).message}`, error)
  }
}

/** In place. An address has no extension, so a model's type is taken from the file's name. */
function resolvePackReferences(value: unknown, urlOf: (path: string) => string | undefined): unknown {
  // Lists are built anew while records are changed in place, so the result has to be taken from
  // the return value.
  if (Array.isArray(value)) return value.map(entry => resolvePackReferences(entry, urlOf))
  if (isRecord(value)) {
    const type = extensionOf(packPathOf(value.modelPath))
    if (type && !trimmed(value.modelFileType) && !trimmed(value.fileType)) value.modelFileType = type
    for (const [key, field] of Object.entries(value) as [keyof JsonRecord, unknown][])
      value[key] = resolvePackReferences(field, urlOf)
    return value
  }
  const path = packPathOf(value)
  // A missing file leaves the reference as it was written, including any spaces around it.
  return path === undefined ? value : (urlOf(path) ?? value)
}

/**
 * Gives undefined for whatever is not a reference into the archive. The scheme may be in any case,
 * but the path after it must match the member's name exactly, letter case included.
 */
function packPathOf(reference: unknown) {
  const text = trimmed(reference)
  return text.toLowerCase().startsWith(PACK_SCHEME)
    ? normalizeArchivePath(text.slice(PACK_SCHEME.length))
    : undefined
}
