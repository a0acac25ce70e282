export { setAppLanguage, useLang } from './language/use-lang.ts'
export * from './i18n/index.ts'
export { followLanguage } from './language/language.ts'
export { controlThemeStyle, followControlTheme } from './appearance/control-theme.ts'
export { colorScheme, followSystemScheme } from './appearance/appearance.ts'
export {
  computeThemeTokens,
  DEFAULT_ACCENT,
  DEFAULT_BACKGROUND,
  DEFAULT_EDGE_COLOR,
  normalizeAppearance,
  type Appearance,
  type Theme,
} from './appearance/theme-tokens.ts'
export {
  addWorkspaceHeaders,
  installWorkspaceRequestHeaders,
  loadDocumentEpoch,
} from './scope/request-headers.ts'
export { createSharedRead } from './scope/shared-read.ts'
export { fetchStream, withStreamSlot } from './scope/stream-budget.ts'
export {
  assertWorkspaceScope,
  currentScopeProject,
  DEFAULT_PROJECT,
  getWorkspaceScope,
  normalizeWorkspaceOwner,
  onWorkspaceScopeReset,
  setWorkspaceProject,
  setWorkspaceSession,
  workInScope,
  workspaceOwnerHeaders,
  workspaceStorageKey,
  type WorkspaceScope,
} from './scope/workspace-scope.ts'
export { nodeTypeCatalog } from './settings/node-type-catalog.ts'
export {
  uiDefaults,
  type AppSettings,
  type GeneralSettings,
  type UiSettings,
} from './settings/section-views.ts'
export * from './settings/settings-store.ts'
export {
  canvasShortcutCatalog,
  defaultCanvasShortcuts,
  formatShortcut,
  isModifierOnly,
  isShortcutAllowed,
  matchesHeldShortcut,
  matchesShortcut,
  normalizeShortcut,
  shortcutFromEvent,
  splitShortcutAlternatives,
  type CanvasShortcutId,
  type CanvasShortcuts,
} from './settings/shortcuts.ts'
export {
  clearLibraryHandoff,
  LIBRARY_PROMPT_LIMIT,
  readLibraryHandoff,
  selectLibraryCase,
  type LibraryHandoff,
  type LibrarySelection,
} from './library/library-handoff.ts'
export * from './library/library-media.ts'
export * from './characters/character-client.ts'
export * from './characters/characters.ts'
export {
  provideWorkspaceStore,
  useWorkspaceStore,
  type OpenProject,
  type PendingAgentMessage,
  type PendingCanvasInsert,
  type WorkspaceStore,
} from './scope/workspace-store.ts'
export type * from './files/file-client-types.ts'
export * from './files/workspace-file-client.ts'
export { guardWorkspaceFileClient } from './files/guarded-file-client.ts'
export { workspaceFileError } from './files/file-error.ts'
export {
  isPlainWorkspacePath,
  workspaceRef,
  workspaceRefFromUrl,
  type WorkspaceFileReference,
} from './files/file-references.ts'
export { readFileHeader } from './files/file-header.ts'
export { loadImage, unloadImage } from './files/load-image.ts'
export {
  copyLocalPath,
  isDesktopApp,
  resolveLocalPath,
  revealLabel,
  revealLocalPath,
  trashName,
  type LocalFile,
} from './files/local-files.ts'
export { readDataUrl } from './files/read-data-url.ts'
export { previewUrl, videoPlaybackUrl } from './files/media-urls.ts'
export { attachVideoSource, vVideoSource } from './files/video-source.ts'
export { announceNameChange, onNameChange, type NameChange } from './files/name-changes.ts'
export { createRevisionTracker } from './files/revision-tracker.ts'
export { requireConfirmedRevisions, revisionOf } from './files/tree-revisions.ts'
export { uploadWithProgress } from './files/upload.ts'
export * from './generation/generation-client.ts'
export { generationPendingError, type GenerationFailure } from './generation/generation-failures.ts'
export type * from './generation/generation-requests.ts'
export { createChatStreamFolder } from './generation/text/chat-stream-folder.ts'
export type { NodeTextEvent, NodeTextRequest, NodeTextTool } from './generation/text/generate-text.ts'
export { readJsonLines, readNdjsonStream } from './generation/text/ndjson-stream.ts'
export { isSizeAllowed } from './generation/image-size.ts'
export { clearModelCaches, loadMediaModels, loadModelConfig } from './models/model-lists.ts'
export * from './models/generation-progress.ts'
export * from './models/size-labels.ts'
export { typicalTimingLabel } from './models/typical-timing.ts'
export { type ListedTextModel } from './models/text-model-list.ts'
export {
  findTextModel,
  groupModelsByProvider,
  loadCloudTextModels,
  selectedTextModel,
  selectTextModel,
  textModelLogo,
  textModelOptions,
  type TextModelOption,
} from './models/text-model-options.ts'
export * from './models/text-providers.ts'
export { requestJson, workspaceFetchJson, type JsonRequest } from './scope/request-json.ts'
export type { RichInput, RichInputOptions } from './rich-input/create-rich-input.ts'
export { loadRichInput } from './rich-input/load-rich-input.ts'
export { mcpConnectionRevision } from './mcp-connection-revision.ts'
export { WEBSITE } from './website.ts'
export { locateDevicePath, revealDevicePath } from './files/device-paths.ts'
export { onPageSave, savePage } from './scope/page-saves.ts'
export { reloadWindow } from './scope/reload-window.ts'
export { nextTurn } from './next-turn.ts'
export * from './page-memory.ts'
export { tellPage } from './tell-page.ts'
export type {
  BlockStyle,
  FormatCommand,
  MarkdownEditor,
  MarkdownEditorOptions,
} from './markdown/create-markdown-editor.ts'
export { loadMarkdownEditor, loadMarkdownView } from './markdown/load-markdown.ts'
export { pluginMessages } from './plugin-host/plugin-messages.ts'
export { loadPluginLibraries, loadRichTextHost } from './plugin-host/load-hosts.ts'
export {
  fetchPluginScript,
  pageGlobal,
  pluginLoadSignal,
  runPluginScript,
} from './plugin-host/plugin-scripts.ts'
