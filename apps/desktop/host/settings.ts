import { resolve } from 'node:path'
import { readSignInSettings, type SignInSettings } from '#contracts/models/vendor-addresses'
import { type AppManifest, updateFeedOf } from './updates/app-manifest.ts'

export type HostSettings = {
  manifest: AppManifest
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
  updates: {
    /** The folder of the releases; ends in "/". */
    feed: string
    /** The feed is the one that packing wrote into the app. */
    packedFeed: boolean
    disabled: boolean
  }
  saveTimeoutMs?: number
  stopTimeoutMs?: number
}

export function readHostSettings(
  env: NodeJS.ProcessEnv,
  { manifest, webRoot, packaged }: { manifest: AppManifest; webRoot: string; packaged: boolean },
): HostSettings {
  const feed = env.QUOR_DESKTOP_UPDATE_FEED || updateFeedOf(manifest.webOrigin)
  const archive = packaged ? '' : (env.QUOR_DESKTOP_PREVIEW_ARCHIVE_ORIGIN ?? '')
  return {
    manifest,
    webRoot,
    cloudOrigin: env.QUOR_CLOUD_ORIGIN || manifest.webOrigin,
    webSearch: { endpoint: env.QUOR_WEB_SEARCH_URL, key: env.QUOR_WEB_SEARCH_KEY },
    signIn: readSignInSettings(env),
    dataDirectory: env.QUOR_DESKTOP_DATA_DIR && resolve(env.QUOR_DESKTOP_DATA_DIR),
    agentHome: packaged ? undefined : env.QUOR_DESKTOP_AGENT_HOME && resolve(env.QUOR_DESKTOP_AGENT_HOME),
    localAppData: env.LOCALAPPDATA ?? '',
    pluginSchemaOrigin: env.QUOR_AGENT_PLUGIN_SCHEMA_ORIGIN || 'https://agent-plugins.org',
    previewArchiveOrigin: /^http:\/\/127\.0\.0\.1:\d+$/.test(archive) ? archive : '',
    page: !packaged && env.QUOR_DESKTOP_PREVIEW_LIBRARY === '1' ? '/?library=1' : '/',
    capture: env.QUOR_DESKTOP_CAPTURE,
    updates: {
      feed: feed.endsWith('/') ? feed : `${feed}/`,
      packedFeed: !env.QUOR_DESKTOP_UPDATE_FEED,
      disabled: env.QUOR_DESKTOP_DISABLE_UPDATES === '1',
    },
  }
}
