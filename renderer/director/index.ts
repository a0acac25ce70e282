import { defineAsyncComponent } from 'vue'

export type { DirectorNodeData } from './document/document-types.ts'
export type { DirectorSurroundings, ExportKind, ExportTarget } from './model/director-surroundings.ts'
export { useDirector, type Director } from './model/use-director.ts'

/** A card on a canvas needs none of it. */
export const SceneEditor = defineAsyncComponent(() => import('./editor/scene-editor.vue'))
