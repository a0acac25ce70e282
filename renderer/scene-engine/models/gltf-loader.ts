import { LoadingManager } from 'three'
import type { DRACOLoader } from 'three/addons/loaders/DRACOLoader.js'

let decoder: DRACOLoader | undefined

/** All models share one decoder. It is fetched with the first compressed one, and needs no WebAssembly. */
export async function createGltfLoader(loadingManager?: LoadingManager) {
  const [{ GLTFLoader }, draco, { default: decoderUrl }] = await Promise.all([
    import('three/addons/loaders/GLTFLoader.js'),
    import('three/addons/loaders/DRACOLoader.js'),
    import('three/addons/libs/draco/gltf/draco_decoder.js?url'), // only a bundler knows it, and the engine also runs in Node
  ])
  decoder ??= new draco.DRACOLoader(new LoadingManager().setURLModifier(() => decoderUrl)).setDecoderConfig({
    type: 'js',
  })
  return new GLTFLoader(loadingManager).setDRACOLoader(decoder)
}
