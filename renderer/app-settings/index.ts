/** The settings that the user made, by section. */

export { nodeTypeCatalog } from './node-type-catalog.ts'
export { type AppSettings, type GeneralSettings, uiDefaults } from './section-views.ts'
export {
  canvasSettings,
  generalSettings,
  keepList,
  keptList,
  loadSettings,
  mcpSettings,
  nodeTypeSettings,
  personalizationSettings,
  saveSettings,
  settingsBackedStorage,
  uiSettings,
  updateGeneralSettings,
  updateMcpSettings,
  updateNodeTypeSettings,
  updatePersonalizationSettings,
  updateUiSettings,
} from './settings-store.ts'
