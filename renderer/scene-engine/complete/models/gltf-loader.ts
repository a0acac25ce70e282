import { sharedLoadingManager } from '#renderer/scene-engine/complete/assets/loading-status'
import { DRACOLoader } from 'three/addons/loaders/DRACOLoader.js'
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js'

/** The folder of the decoder's files, which the build's public files may hold. */
const DRACO_FOLDER = import.meta.env?.VITE_HALVIX_DRACO_FOLDER || '/draco/'

let decoder: DRACOLoader | undefined

/** All models share one decoder. It is fetched with the first compressed one, and needs no WebAssembly. */
export function createGltfLoader(loadingManager = sharedLoadingManager) {
  decoder ??= new DRACOLoader(sharedLoadingManager)
    .setDecoderPath(DRACO_FOLDER)
    .setDecoderConfig({ type: 'js' })
  return new GLTFLoader(loadingManager).setDRACOLoader(decoder)
}
