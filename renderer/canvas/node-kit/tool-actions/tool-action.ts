import type { Component } from 'vue'
import type { MediaModel } from '#contracts/models/media-models'

/** Something that can be done to one node. Its texts are translation keys. */
export type CanvasToolAction = {
  id: string
  label: string
  group: string
  icon: Component
  /** The models that can do it; absent where it needs none. */
  capability?: (models: readonly MediaModel[]) => readonly MediaModel[]
}

/** Needs no model, or one of these can do it. */
export const hasModelFor = ({ capability }: CanvasToolAction, models: readonly MediaModel[]) =>
  capability?.(models).length !== 0
