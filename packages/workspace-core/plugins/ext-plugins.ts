/*
 * Lists, serves, installs, configures, switches and removes file viewers through one shelf, which
 * keeps their scripts and records. The shelf also holds two JSON files: state.json names the
 * viewers that are switched off, configs.json has the settings by name. Both are read and written
 * back whole, so the methods that alter them do it inside shelf.change, where no other change
 * should come between the reading and the writing. Built-in viewers have no script or record
 * there, but share these two files.
 */
import { addressOf } from '#contracts/api/address'
import { pluginFilesApi } from '#contracts/api/plugins'
import { failure, StatusError } from '#contracts/errors'
import { isRecord, trimmed, type JsonRecord } from '#contracts/json'
import { extFormFields, validExtName } from '#contracts/plugins/file-extension'
import type { ExtMetadata, FileExtensionDescriptor } from '#contracts/plugins/file-extension'
import { mapAsync } from '#contracts/sequential'
import type { WorkspaceFiles } from '#workspace-core/file-types'
import { BUILTIN_EXTS } from './built-in-exts.ts'
import { carriedExtConfig, checkedExtConfig, withExtDefaults } from './ext-config.ts'
import { parseExt } from './ext-header.ts'
import { assertAcceptable, headerFields, obtainScript, sourceUrl } from './incoming-script.ts'
import type { InstallOptions } from './incoming-script.ts'
import { fileNameOfUrl } from './plugin-download.ts'
import { pluginKinds } from './plugin-kinds.ts'
import { assertPluginName, openPluginShelf } from './plugin-shelf.ts'
import type { TrustedScripts } from './trusted-scripts.ts'

/** All else about an installed viewer is read from its script. */
type ExtPluginRecord = { name: string; displayName?: string; author?: string; version?: string }

/**
 * Holds either the metadata of a readable script or just loadError, so users of it must allow for
 * each field being absent.
 */
type Described = Partial<ExtMetadata> & Pick<FileExtensionDescriptor, 'loadError'>

/** The file viewers of the request's project, those that come with the app among them. Each change is one transaction. */
export function createExtPlugins(files: WorkspaceFiles, trusted: TrustedScripts) {
  const shelf = openPluginShelf<ExtPluginRecord>('ext', files, trusted)

  async function readDisabled() {
    const damaged = '扩展启停设置无法读取或格式无效，请检查后重试'
    // Before anything has been switched off there may be no file or no list, and every viewer
    // counts as enabled.
    return (await shelf.readJson<{ disabled?: string[] }>('state.json', isState, damaged))?.disabled ?? []
  }
  async function writeDisabled(name: string, disabled: boolean) {
    // The name is taken out first in both cases, so disabling twice does not list it twice.
    const others = (await readDisabled()).filter(other => other !== name)
    await shelf.writeJson('state.json', { disabled: disabled ? [...others, name] : others })
  }

  async function readConfigs() {
    const damaged = '扩展配置无法读取或格式无效，请检查后重试'
    return (await shelf.readJson<JsonRecord>('configs.json', isRecord, damaged)) ?? {}
  }
  // Replaces the settings of one viewer and keeps those of the others; undefined clears them.
  const writeConfig = async (name: string, config: JsonRecord | undefined) =>
    shelf.writeJson('configs.json', { ...(await readConfigs()), [name]: config })

  /** One whose script is gone or spoiled stays in the list, so that it can be removed. */
  async function describe(name: string): Promise<Described> {
    try {
      return parseExt(String(await shelf.script(name)), name)
    } catch (error) {
      // A StatusError carries a message meant for the user; any other error is covered by a
      // general one.
      return { loadError: error instanceof StatusError ? error.message : '文件扩展无法读取' }
    }
  }

  return {
    async list(): Promise<FileExtensionDescriptor[]> {
      const [records, disabled, configs] = [await shelf.entries(), await readDisabled(), await readConfigs()]
      // The spread comes first, so the fields below it win. The author is taken from the record,
      // not from the script, because an install may have set another one. A changed script shows
      // as not enabled even though state.json does not name it.
      const entry = (
        { name, ...record }: ExtPluginRecord,
        described: Described,
        { builtin = false, changed = false },
      ) => ({
        ...described,
        id: name,
        name,
        displayName: described.displayName || record.displayName || name,
        author: record.author ?? '',
        version: described.version || record.version || '',
        configRules: described.configRules ?? [],
        config: described.loadError
          ? {}
          : withExtDefaults(extFormFields(described.configRules), configs[name]),
        enabled: !disabled.includes(name) && !changed,
        changed,
        builtin,
        url: builtin ? '' : addressOf(pluginFilesApi.viewer, { name }),
      })
      // The final sort by id mixes the built-in viewers with the installed ones.
      return [
        ...BUILTIN_EXTS.map(metadata => entry({ name: metadata.id }, metadata, { builtin: true })),
        ...(await mapAsync(records, async record =>
          entry(record, await describe(record.name), { changed: await shelf.isChanged(record.name) }),
        )),
      ].sort((one, other) => one.id.localeCompare(other.id))
    },

    async script(asked: unknown) {
      const name = assertPluginName('ext', asked)
      if (builtInExt(name)) throw failure('内置扩展随工作台发布，没有独立脚本', 404)
      await shelf.installed(name)
      // The list only reports what is switched off; this is what keeps such a script from being
      // served.
      if ((await readDisabled()).includes(name)) throw failure('文件扩展已停用', 404)
      return shelf.trustedScript(name)
    },

    async install(body: JsonRecord, options: InstallOptions = {}) {
      const url = sourceUrl(body.url)
      const script = await obtainScript('ext', url, [body.bundle, body.source], options)
      const fileName = fileNameOfUrl(url).replace(/\.umd\.js$/i, '')
      // The request's own name goes first, then the file name, then the header's id: ext-a.umd.js
      // gives ext-a if that is a valid name. A malformed header gives no id, and the next check
      // refuses that.
      const name =
        trimmed(body.name) || (validExtName(fileName) ? fileName : headerFields('ext', script.text).id)
      if (!validExtName(name)) throw failure(pluginKinds.ext.nameRule)
      if (builtInExt(name)) throw failure('不能覆盖内置扩展')
      assertAcceptable('ext', name, script)
      // Also demands that the header's id equals the name, so a request cannot install a script
      // under another name.
      const { displayName, version, author, configRules } = parseExt(script.text, name)
      const fields = extFormFields(configRules)

      // Download and checks are over by now, so the transaction does not wait for the network.
      await shelf.change(async () => {
        // The request may have been cancelled since the download; from here on things are written.
        options.signal?.throwIfAborted()
        await shelf.install({ name, version, bytes: script.bytes, force: body.force === true }, before => ({
          name,
          displayName,
          author: (trimmed(body.author) || trimmed(before?.author) || author).slice(0, 60),
          version,
        }))
        // Old settings are kept or dropped together: if a stored fontSize of 40 meets a new
        // maximum of 32, the other settings return to their defaults too. A first install has
        // nothing stored and gets the defaults.
        await writeConfig(name, carriedExtConfig(fields, (await readConfigs())[name]))
      })
      return { name, installed: true, version, configFields: fields.length }
    },

    saveConfig(body: JsonRecord) {
      const name = assertPluginName('ext', trimmed(body.name))
      return shelf.change(async () => {
        // Built-in viewers are looked up first, as the shelf does not know them.
        const { configRules } = builtInExt(name) ?? (await describe((await shelf.installed(name)).name))
        const fields = extFormFields(configRules)
        if (!fields.length) throw failure('该扩展没有声明配置项')
        // Checked against the form alone, not merged with what is stored: a setting missing from
        // the request goes back to its default.
        const config = checkedExtConfig(fields, body.config)
        await writeConfig(name, config)
        return { name, config }
      })
    },

    async setEnabled(body: JsonRecord) {
      // Only a literal false disables; a request without the field enables.
      const [name, enabled] = [assertPluginName('ext', trimmed(body.name)), body.enabled !== false]
      await shelf.change(async () => {
        if (!builtInExt(name)) await shelf.installed(name)
        // Trust takes a literal true and is given only together with enabling.
        if (enabled && body.trust === true) await shelf.trust(name)
        await writeDisabled(name, !enabled)
      })
      return { name, enabled }
    },

    async uninstall(body: JsonRecord) {
      const name = assertPluginName('ext', trimmed(body.name))
      if (builtInExt(name)) throw failure('内置扩展随工作台发布，不能卸载')
      await shelf.change(async () => {
        await shelf.installed(name)
        // Settings and the disabled mark go too, so a later install under this name starts enabled
        // and with defaults.
        await writeConfig(name, undefined)
        await writeDisabled(name, false)
        await shelf.remove(name) // last: what has gone to the trash stays there when the rest fails
      })
      return { name, removed: true }
    },
  }
}

const builtInExt = (name: string) => BUILTIN_EXTS.find(({ id }) => id === name)

/**
 * A state without a list is valid, but a single invalid name in the list fails the whole file.
 */
const isState = (state: unknown) =>
  isRecord(state) &&
  (state.disabled === undefined || (Array.isArray(state.disabled) && state.disabled.every(validExtName)))
