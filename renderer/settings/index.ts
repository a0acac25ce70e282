import { defineAsyncComponent } from 'vue'

/** The settings as a dialog in the place that its parent gives it. Loads when it is first shown. */
export const SettingsDialog = defineAsyncComponent(() => import('./settings-dialog.vue'))
