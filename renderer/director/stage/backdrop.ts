import {
  Color,
  Float32BufferAttribute,
  GridHelper,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  ShadowMaterial,
  TextureLoader,
} from 'three'
import type { BufferGeometry, Material, Scene, Texture } from 'three'
import { Sky } from 'three/addons/objects/Sky.js'
import { failure } from '#contracts/errors'
import { radians } from '#director-document/math/rotations'
import { clamp, mix } from '#director-document/math/vectors'
import { DEFAULT_GROUND_HEIGHT, stageGroundColor, type StageSettings } from '#director-document/schema/stage'
import { asSurroundings, panoramaReflections, studioReflections } from './reflections.ts'

export type Backdrop = ReturnType<typeof createBackdrop>

/** All of a stage that is no object of its scene: ground, grid, and a colour, sky or panorama behind them. */
export function createBackdrop(scene: Scene) {
  const ground = Object.assign(floorOf(new MeshBasicMaterial()), { name: 'directorGround' })
  // the ground is unlit, and shows no shadows by itself
  const shadows = floorOf(new ShadowMaterial({ opacity: 0.35 }))
  const grid = createStageGrid()
  scene.add(shadows, ground, grid)
  let sky: Sky | undefined
  let panorama: { url: string; texture: Promise<Texture> } | undefined

  /** What is mirrored is each stage's own: a renderer would stay in memory by the listener that it leaves on a shared one. */
  function reflect(surroundings: Texture | null) {
    scene.environment?.dispose()
    scene.environment = surroundings
  }

  function setGroundOpacity(wanted: number) {
    const opacity = clamp(wanted, 0, 1)
    const { material } = ground
    if (material.transparent !== opacity < 1) material.needsUpdate = true
    Object.assign(material, { opacity, transparent: opacity < 1, depthWrite: opacity === 1 })
  }

  function dropPanorama() {
    panorama?.texture.then(
      texture => texture.dispose(),
      () => {},
    ) // one that didn't load holds nothing
    panorama = undefined
    reflect(null)
  }

  async function showPanorama(url: string) {
    const shown = (panorama ??= { url, texture: new TextureLoader().loadAsync(url) })
    try {
      const texture = await shown.texture
      if (panorama === shown) reflect(panoramaReflections((scene.background = asSurroundings(texture))))
    } catch (cause) {
      if (panorama !== shown) return
      panorama = undefined
      throw failure('全景背景读取失败', 422, { cause })
    }
  }

  return {
    setGroundOpacity,
    dispose: dropPanorama,

    /** Ends when the panorama is there. */
    async apply(settings: StageSettings, background: string) {
      const {
        groundHeight = DEFAULT_GROUND_HEIGHT,
        groundOpacity = 1,
        panoramaRotation = 0,
        panoramaUrl,
      } = settings
      ground.material.color.set(stageGroundColor(settings))
      ground.visible = shadows.visible = settings.groundVisible ?? true
      grid.visible = settings.gridVisible ?? true
      setGroundOpacity(groundOpacity)
      ground.position.y = groundHeight
      shadows.position.y = groundHeight + 0.005
      grid.position.y = groundHeight + 0.008

      if (settings.skyVisible && !sky) scene.add((sky = createSky()))
      if (sky) sky.visible = Boolean(settings.skyVisible) && !panoramaUrl

      scene.backgroundRotation.y = scene.environmentRotation.y = radians(panoramaRotation)
      if (panorama?.url !== panoramaUrl) dropPanorama()
      if (!panorama) {
        scene.background = new Color(background)
        if (!scene.environment) reflect(studioReflections())
      }
      if (panoramaUrl) await showPanorama(panoramaUrl)
    },
  }
}

/** Cells of a metre, which fade out between 12 and 38 metres from the camera. */
function createStageGrid() {
  const grid = new GridHelper(80, 80, '#3c3c41', '#29292d')
  cutLines(grid.geometry, 40)
  grid.userData.directorGrid = true
  Object.assign(grid.material, { transparent: true, opacity: 0.55, depthWrite: false })
  grid.material.onBeforeCompile = shader => {
    const declared = (source: string) => `varying vec2 vFromCamera;\n${source}`
    shader.vertexShader = declared(shader.vertexShader).replace(
      '#include <begin_vertex>',
      '$&\nvFromCamera = (modelMatrix * vec4(position, 1.0)).xz - cameraPosition.xz;',
    )
    shader.fragmentShader = declared(shader.fragmentShader).replace(
      '#include <color_fragment>',
      '$&\ndiffuseColor.a *= 1.0 - smoothstep(12.0, 38.0, length(vFromCamera));',
    )
  }
  return grid
}

/** Software renderers lose a line that reaches far behind the camera; of short pieces, only those behind it go. */
function cutLines(lines: BufferGeometry, pieces: number) {
  for (const [name, ends] of Object.entries(lines.attributes)) {
    const values: number[] = []
    for (let line = 0; line < ends.count; line += 2) {
      const at = (share: number) =>
        [0, 1, 2].map(part => mix(ends.getComponent(line, part), ends.getComponent(line + 1, part), share))
      for (let piece = 0; piece < pieces; piece++)
        values.push(...at(piece / pieces), ...at((piece + 1) / pieces))
    }
    lines.setAttribute(name, new Float32BufferAttribute(values, 3))
  }
}

function floorOf<Surface extends Material>(material: Surface) {
  const floor = new Mesh(new PlaneGeometry(200, 200), material)
  floor.rotation.x = -Math.PI / 2
  floor.receiveShadow = true
  return floor
}

function createSky() {
  const sky = new Sky()
  sky.scale.setScalar(450000)
  sky.material.uniforms.sunPosition!.value.set(10, 16, 12)
  // the stage maps no tones, and the sky is far too bright without
  sky.material.fragmentShader = sky.material.fragmentShader.replace(
    '#include <tonemapping_fragment>',
    'gl_FragColor.rgb /= gl_FragColor.rgb + 2.0;',
  )
  return sky
}
