/*
 * Builds three.js meshes that show a heat field, either as a textured plane or as a box whose
 * shader marches through a 3D texture. Both builders settle the size in scene units with sizeOf,
 * have fieldOf compute the texels, and pass the mesh to finish for its transform, user data and
 * record. Textures are registered for disposal as they are made, and the mesh, geometry and
 * material at the end. The volume also refreshes two uniforms before each draw, because its shader
 * works in the box's own space.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { kindKey, numeric, recordOf } from '#renderer/scene-engine/basics/values'
import { applyRecordTransform, applyRecordVisibility } from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { attachRecordToObject } from '#renderer/scene-engine/scope/attached-record'
import {
  BoxGeometry,
  Data3DTexture,
  DataTexture,
  DoubleSide,
  FrontSide,
  LinearFilter,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  SRGBColorSpace,
  type Texture,
} from 'three'
import { buildHeatField, type HeatFieldOptions } from './heat-field.ts'
import { planeHeatTextureSize, volumeHeatTextureSize, type HeatSize } from './heat-sizes.ts'
import { createHeatVolumeMaterial } from './heat-volume-material.ts'

/**
 * The field's options travel in the same object, so whatever buildHeatField understands can be set
 * here as well, apart from the sizes that fieldOf overrides.
 */
export type HeatMapOptions = HeatFieldOptions & {
  plane?: Partial<HeatSize> & { widthSegments?: number; heightSegments?: number }
  volume?: Partial<HeatSize>
  textureSize?: { width: number; height: number; depth?: number }
  geometrySegments?: { width?: number; height?: number }
  material?: unknown
  volumeRender?: unknown
  /** Else the options' own `position`, `rotation` and `scale`. */
  transform?: JsonRecord
  position?: unknown
  rotation?: unknown
  scale?: unknown
  userData?: JsonRecord
  userDataObjJson?: ObjectRecord
}

export function createHeatPlaneMesh(options: HeatMapOptions) {
  const { width, height } = sizeOf(options)
  const { geometrySegments: segments, plane } = options
  const { transparent, opacity, depthWrite, side } = recordOf(options.material)
  // A plane writes depth unless told not to, whereas the volume below writes it just when asked
  // to.
  const material = new MeshBasicMaterial({
    map: createHeatMapTexture(options),
    transparent: transparent !== false,
    opacity: numeric(opacity) ?? 1,
    depthWrite: depthWrite !== false,
    side: kindKey(side) === 'double' || side === DoubleSide ? DoubleSide : FrontSide,
  })
  // When neither source gives a count, undefined reaches PlaneGeometry, which then uses one
  // segment.
  const columns = segments?.width ?? plane?.widthSegments
  const rows = segments?.height ?? plane?.heightSegments
  return finish(new Mesh(new PlaneGeometry(width, height, columns, rows), material), options)
}

export function createHeatVolumeMesh(options: HeatMapOptions) {
  const size = sizeOf(options)
  const { transparent, opacity, depthWrite } = recordOf(options.material)
  const { steps, alphaGain } = recordOf(options.volumeRender)
  const material = createHeatVolumeMaterial(createHeatVolumeTexture(options), size, {
    steps: numeric(steps),
    alphaGain: numeric(alphaGain),
    opacity: numeric(opacity),
    transparent: transparent !== false,
    depthWrite: depthWrite === true,
  })
  const mesh = new Mesh(new BoxGeometry(size.width, size.height, size.depth), material)
  // Without culling the box is drawn even when its bounding sphere is out of view.
  mesh.frustumCulled = false
  mesh.renderOrder = 5
  // Three calls this right before drawing, with the camera in use, so a moved mesh or a second
  // camera gets its own values. The matrix is copied before it is inverted, which leaves the
  // mesh's own matrixWorld intact.
  mesh.onBeforeRender = (_renderer, _scene, camera) => {
    material.uniforms.worldToLocal.value.copy(mesh.matrixWorld).invert()
    material.uniforms.eye.value.setFromMatrixPosition(camera.matrixWorld)
  }
  return finish(mesh, options)
}

function createHeatMapTexture(options: HeatMapOptions) {
  const size = sizeOf(options)
  // Later entries win: a given textureSize replaces the computed sides, but its depth can't turn a
  // plane's texture into a volume.
  const { rgba, width, height } = fieldOf(options, {
    ...planeHeatTextureSize(size.width, size.height),
    ...options.textureSize,
    depth: 1,
  })
  // The table holds sRGB colours, and the basic material needs to know that to convert them. The
  // volume's shader writes its texel colours unconverted, so its texture isn't marked.
  return smooth(Object.assign(new DataTexture(rgba, width, height), { colorSpace: SRGBColorSpace }))
}

function createHeatVolumeTexture(options: HeatMapOptions) {
  const size = sizeOf(options)
  const texels = { ...volumeHeatTextureSize(size.width, size.height, size.depth), ...options.textureSize }
  const { rgba, width, height, depth } = fieldOf(options, texels)
  return smooth(new Data3DTexture(rgba, width, height, depth))
}

/**
 * Each side is looked up separately, so a volume that gives just a depth can take its width from
 * the plane or from planeWidth.
 */
function sizeOf({ volume, plane, planeWidth, planeHeight, planeDepth }: HeatMapOptions): HeatSize {
  return {
    width: volume?.width ?? plane?.width ?? planeWidth ?? 1,
    height: volume?.height ?? plane?.height ?? planeHeight ?? 1,
    depth: volume?.depth ?? plane?.depth ?? planeDepth ?? 1,
  }
}

function fieldOf(options: HeatMapOptions, texels: HeatSize) {
  // The sides are made whole here because the texture's dimensions must match the length of rgba
  // exactly.
  const whole = (side: number) => Math.max(1, Math.floor(side))
  const [width, height, depth] = [whole(texels.width), whole(texels.height), whole(texels.depth)]
  const size = sizeOf(options)
  // The sizes come after the options, so that points given as lengths are measured against the
  // mesh's real size.
  const { rgba } = buildHeatField({
    ...options,
    ...{ planeWidth: size.width, planeHeight: size.height, planeDepth: size.depth },
    ...{ texWidth: width, texHeight: height, texDepth: depth },
  })
  return { rgba, width, height, depth }
}

function smooth<T extends Texture>(texture: T) {
  // Data textures default to nearest-texel filtering, which would show the field as blocks.
  // Without needsUpdate three wouldn't upload the data at all.
  texture.minFilter = texture.magFilter = LinearFilter
  texture.needsUpdate = true
  return trackDisposable(texture)
}

function finish<T extends Mesh>(mesh: T, options: HeatMapOptions) {
  const { transform, userData, userDataObjJson: record } = options
  applyRecordTransform(mesh, transform ?? options)
  // Replacing userData has to come before the record is attached, or it would drop anything that
  // attaching stores there. The copy is shallow.
  if (isRecord(userData)) mesh.userData = { ...userData }
  if (record) {
    attachRecordToObject(mesh, record)
    applyRecordVisibility(mesh, record)
  }
  // Disposing a material doesn't dispose its texture, which is why smooth tracks that separately.
  trackDisposable([mesh, mesh.geometry, mesh.material])
  return mesh
}
