/*
 * Reads model files as bytes and turns them into three.js objects. A caller fetches with
 * readMeshBytes and passes the result to parseMeshBytes, which picks a parser from a table by
 * format and makes sure that an Object3D comes out. Failures in reading, format and parsing carry
 * separate codes, so a caller can tell them apart.
 */
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { createGltfLoader } from '#renderer/scene-engine/models/gltf-loader'
import { sharedLoadingManager } from '#renderer/scene-engine/complete/assets/loading-status'
import { finite, kindKey } from '#renderer/scene-engine/basics/values'
import { isObject3D } from '#renderer/scene-engine/scope/context-binding'
import {
  BufferGeometry,
  FileLoader,
  Mesh,
  MeshStandardMaterial,
  type LoadingManager,
  type Object3D,
} from 'three'
import { createPictureWatch } from './model-pictures.ts'

/**
 * resourcePath is where a file's relative references start. Only the glTF, USD and FBX parsers use
 * it; FBX alone reads fileName, and falls back to resourcePath.
 */
type ImportOptions = { resourcePath?: string; fileName?: string; loadingManager?: LoadingManager }
type Parse = (data: ArrayBuffer, options: ImportOptions) => Promise<unknown>
/**
 * Expands to three codes, each with the common prefix.
 */
type MeshImportCode = `E_MESH_IMPORT_${'FORMAT_INVALID' | 'READ_FAILED' | 'PARSE_FAILED'}`

/** Each loader is fetched when the first file of its format is parsed. */
const PARSERS = {
  glb: parseGltf,
  gltf: parseGltf,
  // OBJ is a text format and its parser takes a string, so the bytes are decoded first.
  async obj(data, { loadingManager }) {
    const { OBJLoader } = await import('three/addons/loaders/OBJLoader.js')
    return new OBJLoader(loadingManager).parse(new TextDecoder().decode(data))
  },
  async stl(data, { loadingManager }) {
    const { STLLoader } = await import('three/addons/loaders/STLLoader.js')
    return new STLLoader(loadingManager).parse(data)
  },
  async ply(data, { loadingManager }) {
    const { PLYLoader } = await import('three/addons/loaders/PLYLoader.js')
    return new PLYLoader(loadingManager).parse(data)
  },
  async usdz(data, { loadingManager, resourcePath = '' }) {
    const { USDLoader } = await import('three/addons/loaders/USDLoader.js')
    return new USDLoader(loadingManager).setResourcePath(resourcePath).parse(data)
  },
  async fbx(data, { loadingManager, resourcePath = '', fileName }) {
    const { FBXLoader } = await import('three/addons/loaders/FBXLoader.js')
    // The loader gets the watch's manager in place of the caller's, and the finished model goes
    // through watch before it is returned.
    const { manager, watch } = createPictureWatch(loadingManager)
    // The scale is then multiplied by the file's unit divided by 100, which turns centimetres into
    // metres: a factor of 1 gives 0.01, a factor of 100 leaves the size alone, and a missing or
    // zero factor counts as 100.
    const model = new FBXLoader(manager).setResourcePath(resourcePath).parse(data, fileName || resourcePath)
    // the loader only notes how many centimetres one unit of the file is
    model.scale.multiplyScalar((finite(model.userData.unitScaleFactor) || 100) / 100)
    return watch(model)
  },
} satisfies Record<string, Parse>

/**
 * Derived from the table, so a new parser extends both the type and the list of known formats.
 */
export type MeshFormat = keyof typeof PARSERS
const MESH_IMPORT_FORMATS = Object.keys(PARSERS) as MeshFormat[]

/**
 * Holds usd, which has no parser under that name; normalizeMeshFormat maps it to usdz. OBJ and
 * glTF are left out because external models load them by other routes.
 */
const BUFFER_FORMATS = new Set(['stl', 'ply', 'fbx', 'usdz', 'usd'])

/** Formats that only this import reads. */
export const isBufferMeshFormat = (format: unknown) => BUFFER_FORMATS.has(kindKey(format))

function normalizeMeshFormat(format: unknown): MeshFormat {
  const name = kindKey(format) === 'usd' ? 'usdz' : kindKey(format)
  const known = MESH_IMPORT_FORMATS.find(candidate => candidate === name)
  // The message quotes the format as it was given, not its normalized key.
  if (!known) throw importError('E_MESH_IMPORT_FORMAT_INVALID', `unsupported format "${String(format)}"`)
  return known
}

export async function readMeshBytes(url: string, loadingManager = sharedLoadingManager) {
  if (!url) throw importError('E_MESH_IMPORT_READ_FAILED', 'empty url')
  const loader = new FileLoader(loadingManager).setResponseType('arraybuffer')
  const reply = await loader.loadAsync(normalizeAssetUrl(url)).catch(cause => {
    throw importError('E_MESH_IMPORT_READ_FAILED', messageOf(cause), cause)
  })
  // FileLoader is typed loosely, so the reply is checked before it is passed on as bytes.
  if (reply instanceof ArrayBuffer) return reply
  throw importError('E_MESH_IMPORT_READ_FAILED', 'the reply is not binary data')
}

export async function parseMeshBytes(format: unknown, data: ArrayBuffer, options: ImportOptions = {}) {
  // Looked up outside the try, so an unknown format keeps its own code and is not reported as a
  // parse failure.
  const parse: Parse = PARSERS[normalizeMeshFormat(format)]
  try {
    // The await has to stay inside the try, or a parser's rejection would go past the catch.
    return toMeshObject(await parse(data, options))
  } catch (error) {
    // Errors that toMeshObject or parseGltf already coded pass unchanged; wrapping them would
    // repeat the prefix.
    if ((error as { code?: string }).code === 'E_MESH_IMPORT_PARSE_FAILED') throw error
    throw importError('E_MESH_IMPORT_PARSE_FAILED', messageOf(error), error)
  }
}

/** Some formats hold only a geometry. */
function toMeshObject(result: unknown): Object3D {
  if (!result) throw importError('E_MESH_IMPORT_PARSE_FAILED', 'loader returned empty result')
  if (isObject3D(result)) return result
  // A bare geometry, as the STL and PLY loaders return, gets a plain grey material so that it can
  // be placed like other models.
  if (result instanceof BufferGeometry)
    return new Mesh(result, new MeshStandardMaterial({ color: '#aaaaaa' }))
  throw importError('E_MESH_IMPORT_PARSE_FAILED', 'loader returned unsupported result type')
}

async function parseGltf(data: ArrayBuffer, { loadingManager, resourcePath = '' }: ImportOptions) {
  const loader = await createGltfLoader(loadingManager ?? sharedLoadingManager)
  const { scene } = await loader.parseAsync(data, resourcePath)
  if (!scene) throw importError('E_MESH_IMPORT_PARSE_FAILED', 'empty scene')
  return scene
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/**
 * Puts the code before the problem in the message and also on the error, where parseMeshBytes
 * checks it.
 */
const importError = (code: MeshImportCode, problem: string, cause?: unknown) =>
  Object.assign(new Error(`${code}: ${problem}`, { cause }), { code })
