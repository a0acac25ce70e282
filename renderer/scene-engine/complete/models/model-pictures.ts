import { sharedLoadingManager } from '#renderer/scene-engine/complete/assets/loading-status'
import { materialsOf } from '#renderer/scene-engine/scope/object-trees'
import { Texture, type LoadingManager, type Object3D } from 'three'

/**
 * For loaders whose pictures arrive after the model. A material whose picture never does would stay black; once nothing
 * is on its way any more, it shows its colour instead.
 */
export function createPictureWatch(parent = sharedLoadingManager) {
  let pending = 0
  let model: Object3D | undefined
  const manager: LoadingManager = Object.assign(Object.create(parent), {
    itemStart(url: string) {
      pending++
      parent.itemStart(url)
    },
    itemEnd(url: string) {
      parent.itemEnd(url)
      if (--pending === 0) model?.traverse(dropLostPictures)
    },
  })
  return { manager, watch: <T extends Object3D>(parsed: T): T => (model = parsed) }
}

function dropLostPictures(object: Object3D) {
  for (const material of materialsOf(object))
    for (const [slot, value] of Object.entries(material))
      if (value instanceof Texture && !value.image)
        Object.assign(material, { [slot]: null, needsUpdate: true })
}
