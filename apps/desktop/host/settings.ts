import { resolve } from 'node:path'
import { readSignInSettings, type SignInSettings } from '#contracts/models/vendor-addresses'

export type HostSettings = {
  version: string
  /** Folder of the built page. */
  webRoot: string
  cloudOrigin: string
  webSearch: { endpoint?: string; key?: string }
  signIn: SignInSettings
  /** Where the user wants the data; otherwise it lies in the home folder. */
  dataDirectory?: string
  /** Stands for the home folder in which outside agents keep their files. */
  agentHome?: string
  localAppData: string
  /** Where the schemas of agents' plug-ins are published. */
  pluginSchemaOrigin: string
  /** A local archive whose pages this window previews; "" for none. */
  previewArchiveOrigin: string
  /** Path and query of the page to open. */
  page: string
  /** File for a picture of the page, taken a while after it has loaded. */
  capture?: string
  saveTimeoutMs?: number
  stopTimeoutMs?: number
}

export function readHostSettings(
  env: NodeJS.ProcessEnv,
  { version, webRoot, packaged }: { version: string; webRoot: string; packaged: boolean },
): HostSettings {
  const archive = packaged ? '' : (env.QUOR_DESKTOP_PREVIEW_ARCHIVE_ORIGIN ?? '')
  return {
    version,
    webRoot,
    cloudOrigin: env.QUOR_CLOUD_ORIGIN || 'https://quorvex.example',
    webSearch: { endpoint: env.QUOR_WEB_SEARCH_URL, key: env.QUOR_WEB_SEARCH_KEY },
    signIn: readSignInSettings(env),
    dataDirectory: env.QUOR_DESKTOP_DATA_DIR && resolve(env.QUOR_DESKTOP_DATA_DIR),
    agentHome: packaged ? undefined : env.QUOR_DESKTOP_AGENT_HOME && resolve(env.QUOR_DESKTOP_AGENT_HOME),
    localAppData: env.LOCALAPPDATA ?? '',
    pluginSchemaOrigin: env.QUOR_AGENT_PLUGIN_SCHEMA_ORIGIN || 'https://agent-plugins.org',
    previewArchiveOrigin: /^http:\/\/127\.0\.0\.1:\d+$/.test(archive) ? archive : '',
    page: !packaged && env.QUOR_DESKTOP_PREVIEW_LIBRARY === '1' ? '/?library=1' : '/',
    capture: env.QUOR_DESKTOP_CAPTURE,
  }
}
