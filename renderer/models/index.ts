/** The models that the user can choose, and what is known of them. */

export {
  createProgressTracker,
  describeGenerationProgress,
  type ProgressTracker,
  type ProgressView,
} from './generation-progress.ts'
export { loadMediaModels } from './model-lists.ts'
export {
  aspectRatioOf,
  lowestTerms,
  mediaSizeLabel,
  modelResolutionLabel,
  resolutionLabel,
} from './size-labels.ts'
export { getModels, type ListedTextModel } from './text-model-list.ts'
export {
  findTextModel,
  groupModelsByProvider,
  loadCloudTextModels,
  selectedTextModel,
  selectTextModel,
  textModelLogo,
  type TextModelOption,
  textModelOptions,
} from './text-model-options.ts'
export {
  listProviderModels,
  loadProviders,
  providerList,
  requestRemoveProvider,
  saveProvider,
  testProvider,
} from './text-providers.ts'
export { typicalTimingLabel } from './typical-timing.ts'
