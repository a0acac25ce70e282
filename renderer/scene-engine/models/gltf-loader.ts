import { LoadingManager } from 'three'
import type { DRACOLoader } from 'three/addons/loaders/DRACOLoader.js'
import decoderUrl from 'three/addons/libs/draco/gltf/draco_decoder.js?url'

let decoder: DRACOLoader | undefined

/** All models share one decoder. It is fetched with the first compressed one, and needs no WebAssembly. */
export async function createGltfLoader(loadingManager?: LoadingManager) {
  const [{ GLTFLoader }, draco] = await Promise.all([
    import('three/addons/loaders/GLTFLoader.js'),
    import('three/addons/loaders/DRACOLoader.js'),
  ])
  decoder ??= new draco.DRACOLoader(new LoadingManager().setURLModifier(() => decoderUrl)).setDecoderConfig({
    type: 'js',
  })
  return new GLTFLoader(loadingManager).setDRACOLoader(decoder)
}
