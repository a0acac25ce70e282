/*
 * Gathers the director's composables, tools and types for import from one place. The three Vue
 * components are wrapped so that their code is loaded only when they are first rendered, while the
 * other exports load with this module.
 */
import { defineAsyncComponent } from 'vue'

export { useAssistant } from './assistant/use-assistant.ts'
export type { DirectorNodeData } from './document/document-types.ts'
export type { ExportKind, ExportTarget } from './model/director-surroundings.ts'
export { useDirector, type Director } from './model/use-director.ts'
export { directorTools } from './tools/director-tools.ts'
export { directorViewTool } from './tools/view-tool.ts'

/** A card on a canvas needs none of it. */
export const SceneEditor = defineAsyncComponent(() => import('./editor/scene-editor.vue'))
export const DirectorComposer = defineAsyncComponent(() => import('./assistant/panel/director-composer.vue'))
export const DirectorPanel = defineAsyncComponent(() => import('./assistant/panel/director-panel.vue'))
