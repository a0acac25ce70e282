/** Runs the scripts of others, with what they get from the page. */

export { loadPluginLibraries, loadRichTextHost } from './load-hosts.ts'
export { pluginMessages } from './plugin-messages.ts'
export { fetchPluginScript, pageGlobal, pluginLoadSignal, runPluginScript } from './plugin-scripts.ts'
