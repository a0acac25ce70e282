import { join } from 'node:path'
import { createLocalComputer, type LocalComputer } from '#adapters/computer/local-computer'
import { createProviderFile } from '#adapters/credentials/provider-file'
import { SessionStorage } from '#adapters/credentials/session-storage'
import { type DesktopMedia, openDesktopMedia } from '#adapters/media/desktop-media'
import { LocalStore } from '#adapters/store/local-store'
import { createPageLine, type PageLine } from '#agent-core/page-line/page-line'
import { createWebTools, type WebTools } from '#agent-core/web/web-tools'
import { CloudGateway } from '#cloud-client/cloud-gateway'
import { ModelOAuthManager } from '#cloud-client/sign-in/model-oauth-manager'
import { TextModels } from '#cloud-client/text-models'
import { TextProviders } from '#cloud-client/text-providers'
import { readSignInSettings } from '#contracts/models/vendor-addresses'
import type { HttpIncomingRequests } from '#runtime-core/http/http-incoming-requests'
import type { DesktopRuntimeOptions } from './desktop-runtime.ts'
import { createMcpAccess, type McpAccess } from './mcp/mcp-access.ts'
import { type Library, openLibrary } from './open-library.ts'
import { openWorkspace, type Workspace } from './open-workspace.ts'
import type { RendererLifecycle } from './renderer-lifecycle.ts'
import { createLocalTasks, type LocalTasks } from './tasks/local-tasks.ts'
import { workspaceOwner } from './workspace-owner.ts'

/** What the server frame itself lends to the areas. */
export type FrameServices = {
  options: DesktopRuntimeOptions
  /** The server's origin. */
  address: string
  requests: HttpIncomingRequests
  renderer: RendererLifecycle
  /** Tells every area that the signed-in cloud account has changed. */
  accountChanged(): void
}

/** Somebody who works in projects, or keeps something of them elsewhere, and must hear when one is removed. */
export type ProjectHolder = {
  /** Ends all work in the project, and refuses more until one of the two answers is called. */
  prepareProjectRemoval(project: string): Promise<{ finish(): Promise<void>; cancel(): void }>
}

/** Everything that areas are built from. Each subject adds its members here and opens them below. */
export type RuntimeServices = FrameServices &
  Workspace &
  Library & {
    store: LocalStore
    projectHolders: Set<ProjectHolder>
    cloud: CloudGateway
    /** The user's own text providers, and every text model that can be chosen. */
    textProviders: TextProviders
    textModels: TextModels
    /** The user's accounts at the vendors of text models. */
    modelSignIn: ModelOAuthManager
    media: DesktopMedia
    tasks: LocalTasks
    /** The client of the public web: pages, reference pictures, search. */
    web: WebTools
    /** This device, as far as the user has allowed agents to work on it. */
    computer: LocalComputer
    /** Through it agents have the open pages do something. */
    pageLine: PageLine
    /** Whether outside agents are let in, and their token. */
    mcpAccess: McpAccess
  }

/** What agents' tools are made from. They reach the project's files through `toolFiles` alone, which guards them. */
export type ToolServices = Omit<RuntimeServices, 'files'>

/**
 * Opens the stores, in the order in which they need each other. What must be closed goes on the stack `closing`:
 * when the server stops, the areas end first and then these, the last opened first.
 */
export async function openServices(
  frame: FrameServices,
  closing: AsyncDisposableStack,
): Promise<RuntimeServices> {
  const { directory, credentialProtection: protection, getSafeStorage, ...options } = frame.options
  const store = await LocalStore.open(directory)
  closing.defer(() => store.close())

  const sessionKeys = new SessionStorage({ directory, protection, getSafeStorage })
  const cloud = new CloudGateway({
    storage: sessionKeys,
    origin: options.origin,
    requestFetch: options.requestFetch,
    changeSession: options.native.changeSession,
    onSessionChange() {
      store.activeAccount = cloud.account
      frame.accountChanged()
    },
  })
  // a session that couldn't be written was reported when that happened
  closing.defer(async () => void (await cloud.stop().catch(() => {})))
  await cloud.restore()
  store.activeAccount = cloud.account
  cloud.refresh().catch(() => {}) // the page comes in a moment; without a connection the stored account counts

  const workspace = openWorkspace(frame, store, cloud, closing)
  const modelKeys = new SessionStorage({
    directory,
    protection,
    getSafeStorage,
    keyName: 'model-accounts.key',
  })
  const modelSignIn = new ModelOAuthManager({
    directory,
    keys: modelKeys,
    olderKeys: sessionKeys,
    settings: options.signIn ?? readSignInSettings(),
    requestFetch: options.requestFetch,
    accountOwner: () => workspaceOwner(cloud),
  })
  closing.defer(() => modelSignIn.stop())
  const providerFile = createProviderFile(store, workspace.files)
  const textProviders = new TextProviders(providerFile, modelKeys, modelSignIn.requests.restoreProvider)
  workspace.files.hooks.beforeProjectRemoval = project => textProviders.keepBeforeRemoval(project)
  const textModels = new TextModels(cloud, textProviders, modelSignIn.requests)

  const media = openDesktopMedia(join(directory, 'cache'))
  closing.defer(() => media.stop())

  const { files } = workspace
  const tasks = createLocalTasks({ store, files, cloud, ensureTools: media.ensureTools })
  closing.defer(() => tasks.stop())
  files.hooks.canvasCleanupReferences = project => tasks.canvasCleanupReferences(project)

  // pages get no fetch of ours: they need a connection that is pinned to the address that was checked
  const web = createWebTools({
    searchEndpoint: options.webSearch?.endpoint,
    searchFetch: options.requestFetch,
    apiKey: () => options.webSearch?.key ?? '',
  })
  const computer = createLocalComputer({
    directory,
    account: () => cloud.account,
    workspaceFiles: workspace.toolFiles.files,
    localFiles: workspace.localFiles,
    reveal: options.native.reveal,
  })

  // outside agents follow the project that the window had open last; one that has just gone needs no note
  const pageLine = createPageLine({ opened: project => store.openProject(project).catch(() => {}) })
  workspace.toolFiles.addViews(project => pageLine.fileViews(project, workspaceOwner(cloud)))
  workspace.toolFiles.onChanged(pageLine.tellOfFiles)
  files.hooks.arrived = pageLine.tellOfFiles

  return {
    ...frame,
    ...workspace,
    ...openLibrary(frame.options, cloud),
    store,
    projectHolders: new Set(),
    cloud,
    textProviders,
    textModels,
    modelSignIn,
    media,
    tasks,
    web,
    computer,
    pageLine,
    mcpAccess: createMcpAccess(store, cloud, modelKeys),
  }
}
