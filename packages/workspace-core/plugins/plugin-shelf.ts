import { failure, unlessMissing } from '#contracts/errors'
import { isRecord, trimmed } from '#contracts/json'
import type { PluginKind } from '#contracts/plugins/plugin-script'
import { translate } from '#runtime-core/translation'
import type { WorkspaceFiles } from '#workspace-core/file-types'
import { headerFields } from './incoming-script.ts'
import { pluginKinds } from './plugin-kinds.ts'
import { requireNewerVersion } from './plugin-version.ts'
import type { TrustedScripts } from './trusted-scripts.ts'

type Registered = { name: string; version?: string }

/** The folder of a project in which the plug-ins of one kind lie: their scripts, and the registry that lists them. */
export function openPluginShelf<Entry extends Registered>(
  kind: PluginKind,
  files: WorkspaceFiles,
  trusted: TrustedScripts,
) {
  const { folder, isName, titled, ...texts } = pluginKinds[kind]
  const scriptPath = (name: string) => `${folder}/${name}.umd.js`
  const stat = (path: string) => files.stat(path).catch(unlessMissing)
  const script = async (name: string) => (await files.read(scriptPath(name))).bytes

  /** Nothing when there is no such file. One that is damaged blocks all who need it, so that nobody writes over it. */
  async function readJson<Value>(file: string, fits: (value: unknown) => boolean, damaged: string) {
    const path = `${folder}/${file}`
    if (!(await stat(path))) return undefined
    try {
      const { bytes } = await files.read(path)
      const value: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
      if (fits(value)) return value as Value
    } catch (cause) {
      throw failure(damaged, 409, { cause })
    }
    throw failure(damaged, 409)
  }

  const writeJson = (file: string, value: unknown) =>
    files.upsert(`${folder}/${file}`, 'application/json', Buffer.from(JSON.stringify(value)))

  const isRegistry = (list: unknown) =>
    Array.isArray(list) &&
    list.every(entry => isRecord(entry) && isName(entry.name)) &&
    new Set(list.map(({ name }) => name)).size === list.length
  const entries = async () => (await readJson<Entry[]>('plugins.json', isRegistry, texts.damaged)) ?? []
  const writeEntries = (list: Entry[]) => writeJson('plugins.json', list)
  const find = async (name: string) => (await entries()).find(entry => entry.name === name)
  const others = async (name: string) => (await entries()).filter(entry => entry.name !== name)

  async function installed(name: string) {
    const entry = await find(name)
    if (!entry) throw failure(texts.missing, 404)
    return entry
  }

  /** The script knows best; the registry answers for one that can't be read. */
  async function installedVersion({ name, version }: Entry) {
    const header = headerFields(kind, await script(name).then(String, () => ''))
    return trimmed(header.version) || version
  }

  return {
    readJson,
    writeJson,
    entries,
    installed,
    script,
    /** For the page to run: as it was installed, or as the user has agreed to it since. */
    async trustedScript(name: string) {
      const bytes = await script(name)
      if (!(await trusted.isTrusted(bytes))) throw failure('脚本不是安装时的那一份，确认后才会运行', 409)
      return bytes
    },
    /** Whether a script lies there that the user hasn't agreed to. */
    async isChanged(name: string) {
      const bytes = await script(name).catch(unlessMissing)
      return bytes !== undefined && !(await trusted.isTrusted(bytes))
    },
    trust: async (name: string) => trusted.trust(await script(name)),

    /** All that the work writes arrives together, or not at all. */
    change: <Result>(work: () => Promise<Result>) =>
      files.withPluginAccess(() => files.withDeferredBytes(work)),

    /** Stores a script with its entry, which is made from the one before. Call it inside `change`. */
    async install(
      { name, version, bytes, force }: { name: string; version: string; bytes: Buffer; force: boolean },
      entryAfter: (before: Entry | undefined) => Entry,
    ) {
      const before = await find(name)
      if (before && !force)
        requireNewerVersion(await installedVersion(before), version, translate(titled(name)))
      await files.upsert(scriptPath(name), 'text/javascript', bytes)
      await trusted.trust(bytes)
      await writeEntries([...(await others(name)), entryAfter(before)])
    },

    async update(name: string, changes: Partial<Entry>) {
      await installed(name)
      const list = await entries()
      await writeEntries(list.map(entry => (entry.name === name ? { ...entry, ...changes } : entry)))
    },

    async remove(name: string) {
      await installed(name)
      await writeEntries(await others(name))
      const file = await stat(scriptPath(name))
      if (file) await files.mutate({ operation: 'remove', path: file.path, revision: file.revision })
    },
  }
}

export function assertPluginName(kind: PluginKind, name: unknown): string {
  const { isName, badName } = pluginKinds[kind]
  if (!isName(name)) throw failure(badName)
  return name
}
