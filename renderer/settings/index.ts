import { lazyPanel } from '#renderer/kit'

/** The settings as a dialog in the place that its parent gives it. Loads when it is first shown. */
export const SettingsDialog = lazyPanel(() => import('./settings-dialog.vue'))
