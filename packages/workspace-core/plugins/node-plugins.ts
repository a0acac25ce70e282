/*
 * Lists, serves, installs, configures, switches and removes the node plug-ins of a project, on top
 * of a shelf that holds scripts and registry entries. Stored entries may have gaps, so they are
 * completed before their values are used. An install obtains and checks its script first and then
 * stores script and entry in one `shelf.change`; the other changes do their reading and writing
 * inside one too. Built-in nodes come from code: they are listed, but have no script here and
 * can't be installed over.
 */
import { failure } from '#contracts/errors'
import { isRecord, trimmed, type JsonRecord } from '#contracts/json'
import { mapAsync } from '#contracts/sequential'
import { BUILT_IN_NODES, isBuiltInNode } from '#contracts/plugins/built-in-nodes'
import { nodeNameOfFile, nodeScriptUrl, validNodeName } from '#contracts/plugins/node-plugin'
import type { NodePluginEntry, NodePluginRecord } from '#contracts/plugins/node-plugin'
import type { WorkspaceFiles } from '#workspace-core/file-types'
import { assertAcceptable, headerFields, obtainScript, sourceUrl } from './incoming-script.ts'
import type { InstallOptions } from './incoming-script.ts'
import { carriedNodeConfig, checkedNodeConfig } from './node-config.ts'
import { readConfigDeclaration } from './node-declaration.ts'
import { fileNameOfUrl } from './plugin-download.ts'
import { pluginKinds } from './plugin-kinds.ts'
import { assertPluginName, openPluginShelf } from './plugin-shelf.ts'
import { assertVersionLength } from './plugin-version.ts'
import type { TrustedScripts } from './trusted-scripts.ts'

/** The registry is a file of the project: all but the name may be missing. */
type StoredRecord = Partial<NodePluginRecord> & { name: string }

/** The node plug-ins of the request's project. Each change is one transaction. */
export function createNodePlugins(files: WorkspaceFiles, trusted: TrustedScripts) {
  const shelf = openPluginShelf<StoredRecord>('node', files, trusted)

  return {
    async list(): Promise<NodePluginEntry[]> {
      const records = await mapAsync(await shelf.entries(), async stored => {
        const [record, changed] = [completeRecord(stored), await shelf.isChanged(stored.name)]
        // A plug-in whose script isn't the agreed one is shown as off, but its stored flag stays
        // as it was and counts again once the script is trusted.
        return { ...record, changed, enabled: record.enabled && !changed }
      })
      return [
        ...BUILT_IN_NODES.map(({ name, displayName }) => ({ name, displayName, builtin: true as const })),
        ...records.map(record => ({ ...record, builtin: false as const })),
      ].map(entry => ({ ...entry, url: nodeScriptUrl(entry.name) }))
    },

    /** A node's script, also of a plug-in that is switched off: its nodes are still drawn. */
    async script(asked: unknown) {
      const name = assertPluginName('node', asked)
      if (isBuiltInNode(name)) throw failure('内置节点随工作台发布，没有独立脚本', 404)
      // Called for its error alone: a name that isn't in the registry gives 404, even if a script
      // file lies in the folder.
      await shelf.installed(name)
      return shelf.trustedScript(name)
    },

    async install(body: JsonRecord, options: InstallOptions = {}) {
      const url = sourceUrl(body.url)
      // An invalid name in the body isn't refused; the file name of the address is tried in its
      // place.
      const name = validNodeName(body.name) ? body.name : nodeNameOfFile(fileNameOfUrl(url))
      if (!validNodeName(name)) throw failure(pluginKinds.node.nameRule)
      if (isBuiltInNode(name)) throw failure('不能覆盖内置节点')
      // Obtaining and checking the script happen before `shelf.change`, so a slow site doesn't
      // hold the transaction open and a refused script leaves the project untouched.
      const script = await obtainScript('node', url, [body.bundle], options)
      assertAcceptable('node', name, script)
      const { fields, droppedSecretFields } = readConfigDeclaration(script.text)
      const header = headerFields('node', script.text)
      // The script's header wins over the body here, the reverse of the order for display name and
      // author below.
      const version = trimmed(header.version) || trimmed(body.version)
      assertVersionLength(version)

      // The shelf calls this inside the transaction with the entry it finds then, so settings
      // saved during a download are carried over too. On a first install it gets undefined, and {
      // name } stands in.
      const recordAfter = (stored: StoredRecord = { name }): NodePluginRecord => {
        const before = completeRecord(stored)
        const shown = (field: 'displayName' | 'author') =>
          (trimmed(body[field]) || trimmed(header[field]) || before[field]).slice(0, 60)
        // Starting from `before` keeps the enabled flag: a plug-in that was switched off stays off
        // after an update.
        return {
          ...before,
          displayName: shown('displayName'),
          author: shown('author'),
          version,
          configRules: fields,
          config: carriedNodeConfig(fields, before.config),
        }
      }
      await shelf.change(async () => {
        // Nothing is written yet, so a caller who gave up during the download can still stop the
        // install here without a trace.
        options.signal?.throwIfAborted()
        await shelf.install({ name, version, bytes: script.bytes, force: body.force === true }, recordAfter)
      })
      return { name, installed: true, configFields: fields.length, droppedSecretFields }
    },

    saveConfig(body: JsonRecord) {
      const name = assertPluginName('node', trimmed(body.name))
      return shelf.change(async () => {
        // The rules are read inside the transaction, so the settings are held against the version
        // installed at that moment. An entry without rules refuses all settings, an empty object
        // too.
        const config = checkedNodeConfig(completeRecord(await shelf.installed(name)).configRules, body.config)
        await shelf.update(name, { config })
        return { name, config }
      })
    },

    async toggle(body: JsonRecord) {
      // Only an explicit false switches off; a missing value switches on.
      const [name, enabled] = [trimmed(body.name), body.enabled !== false]
      await shelf.change(async () => {
        // A name that isn't registered is refused in `update`, so it needs no check of its own
        // here.
        await shelf.update(name, { enabled })
        // Switching on alone doesn't agree to a changed script: without `trust` in the body,
        // `list` goes on showing the plug-in as off.
        if (enabled && body.trust === true) await shelf.trust(name)
      })
      return { name, enabled }
    },

    async remove(body: JsonRecord) {
      const name = assertPluginName('node', trimmed(body.name))
      await shelf.change(() => shelf.remove(name))
      return { name, removed: true }
    },
  }
}

/**
 * A missing enabled flag counts as on, and rules or settings of the wrong shape give way to empty
 * ones. Properties that aren't named here are lost when an install writes the entry back.
 */
const completeRecord = (stored: StoredRecord): NodePluginRecord => ({
  name: stored.name,
  displayName: trimmed(stored.displayName) || stored.name,
  author: trimmed(stored.author),
  version: trimmed(stored.version),
  enabled: stored.enabled !== false,
  configRules: Array.isArray(stored.configRules) ? stored.configRules : [],
  config: isRecord(stored.config) ? stored.config : {},
})
