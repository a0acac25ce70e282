/*
 * Builds a three.js stage where a picture stands above a floor with two lamps on a sphere around
 * it. `show` puts the texture on the picture, and `arrange` must run before a frame is drawn: it
 * poses the lamps from the settings, tints the picture's edge, and returns where handles and
 * labels lie on screen. Both lamps share one halo texture, which `dispose` frees.
 */
import {
  AmbientLight,
  BackSide,
  BoxGeometry,
  BufferGeometry,
  CanvasTexture,
  CircleGeometry,
  Color,
  DoubleSide,
  Group,
  Line,
  LineBasicMaterial,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  PerspectiveCamera,
  PlaneGeometry,
  Scene,
  SphereGeometry,
  SpotLight,
  Sprite,
  SpriteMaterial,
  Vector3,
  type Texture,
} from 'three'
import { createSurface } from '#renderer/canvas/tools/drawing-surface'
import { lightOf, type ImageLightingSettings, type Light, type LightKind } from './lighting-settings.ts'
import { pointAt } from './directions.ts'
import { BACK, BLANK, floorGrid, pictureSides, ring, screenPlace, uncovered } from './stage-parts.ts'

/** All lights lie on a sphere of this radius around the picture. */
const ORBIT = 1.75
/**
 * Below the lowest lamp: at elevation −90 the centre lies at −1.75, and its bulb reaches down to
 * −1.84.
 */
const FLOOR = -1.9
/** The picture shines a little by itself, so that it can be seen in any light. */
const GLOW = 0.12

/**
 * Two units out, so the labels stand outside the orbit of 1.75. The axes follow `pointAt`: azimuth
 * 90 is +X, azimuth 0 is +Z.
 */
const sides = [
  { text: '相机侧 · 0°', x: 0, z: 2 },
  { text: '背侧 · 180°', x: 0, z: -2 },
  { text: '原图左 · −90°', x: -2, z: 0 },
  { text: '原图右 · 90°', x: 2, z: 0 },
]

/** A framed picture above a floor, with a key light and a rim light around it. */
export function createLightingScene() {
  const camera = new PerspectiveCamera(43, 1, 0.1, 30)
  camera.position.set(3.4, 2.5, 5.4)
  const { picture, face, frame } = framedPicture()
  const halo = haloTexture()
  const lamps = { key: createLamp(halo), rim: createLamp(halo) }
  // A ring is made upright; a quarter turn about X lays it level, where lamps of elevation 0
  // travel.
  const orbit = ring(ORBIT, 0.012, '#93a4bf', 0.65).rotateX(Math.PI / 2)
  const scene = new Scene().add(
    picture,
    floor(),
    orbit,
    new AmbientLight('#ffffff', 0.55),
    lamps.key.group,
    lamps.rim.group,
  )

  return {
    scene,
    camera,
    // Disposing a material leaves its textures alone, so the shared halo has to be freed here.
    dispose: () => halo.dispose(),
    show(texture?: Texture<HTMLImageElement>) {
      // The picture is its own emissive map too, so the glow shows its content instead of a flat
      // tint. Gaining or losing a map changes the shader, hence `needsUpdate`.
      Object.assign(face, { map: texture ?? null, emissiveMap: texture ?? null, needsUpdate: true })
      // The colour multiplies the map, so anything but white would tint the picture.
      face.color.set(texture ? '#ffffff' : BLANK)
      // Plane and frame are built one unit wide and high, so the scale is the size: a 1600 × 800
      // picture becomes 2.1 × 1.05.
      picture.scale.set(...(texture ? pictureSides(texture, 2.1) : ([1.8, 1.4] as const)), 1)
    },
    /** Sets the scene up for a frame, and gives where its handles and labels lie then. */
    arrange(settings: ImageLightingSettings, active: LightKind, aspect: number) {
      camera.aspect = aspect
      camera.updateProjectionMatrix()
      // Handles are projected before rendering, which would otherwise refresh these matrices;
      // without this the first places would come from an unmoved camera.
      camera.updateMatrixWorld()
      const kinds: LightKind[] = settings.rimLight ? ['key', 'rim'] : ['key']
      lamps.rim.group.visible = settings.rimLight
      const handles = kinds.map(kind => {
        const light = lightOf(settings, kind)
        return { kind, light, place: screenPlace(lamps[kind].set(light, kind === active), camera) }
      })

      // a light behind the picture shows as a coloured edge
      const rim = lightOf(settings, 'rim')
      // How far the rim light stands behind the picture, times its brightness. Azimuth −180,
      // elevation 20 and brightness 70 give 0.94 × 0.7 ≈ 0.66; from the front it is 0, which
      // leaves a plain white glow and an unlit frame.
      const behind = settings.rimLight ? (Math.max(0, -pointAt(rim).z) * rim.brightness) / 100 : 0
      face.emissive.set('#ffffff').lerp(new Color(rim.color), behind * 0.5)
      face.emissiveIntensity = GLOW + behind * 0.14
      frame.emissive.set(rim.color).multiplyScalar(behind * 0.3)
      const labels = sides.map(({ text, x, z }) => ({ text, place: screenPlace({ x, y: -0.15, z }, camera) }))
      const places = handles.map(({ place }) => place)
      return { handles, labels: uncovered(labels, places) }
    },
  }
}

/**
 * Face and back are the same plane, each drawn from one side. The level bars are 1.035 long, a
 * bar's thickness more than the picture, to fill the corners.
 */
function framedPicture() {
  const face = new MeshStandardMaterial({ roughness: 1 })
  const back = new MeshStandardMaterial({ color: BACK, roughness: 1, side: BackSide })
  const frame = new MeshStandardMaterial({ color: '#b6c2d1', roughness: 0.45, metalness: 0.25 })
  const bars = [-0.5, 0.5].flatMap(edge => [
    new BoxGeometry(1.035, 0.035, 0.055).translate(0, edge, 0),
    new BoxGeometry(0.035, 1, 0.055).translate(edge, 0, 0),
  ])
  const meshes = [
    ...[face, back].map(material => new Mesh(new PlaneGeometry(), material)),
    ...bars.map(bar => new Mesh(bar, frame)),
  ]
  for (const mesh of meshes) mesh.castShadow = mesh.receiveShadow = true
  return { picture: new Group().add(...meshes), face, frame }
}

function floor() {
  const material = new MeshStandardMaterial({
    color: '#637184',
    roughness: 0.95,
    side: DoubleSide,
    transparent: true,
    opacity: 0.7,
  })
  const disc = new Mesh(new CircleGeometry(2.5, 64), material).rotateX(-Math.PI / 2)
  disc.receiveShadow = true
  // The grid is lifted slightly, since lines in the very plane of the disc would flicker.
  return new Group().add(disc, floorGrid(5, 12, ['#94a3b8', BLANK], 0.28).translateY(0.004)).translateY(FLOOR)
}

function createLamp(map: Texture) {
  // Without a depth test, and drawn last, a lamp stays visible when it is behind the picture.
  const overAll = { depthTest: false, toneMapped: false, transparent: true }
  const bulb = new Mesh(new SphereGeometry(0.09, 24, 16), new MeshBasicMaterial(overAll))
  const halo = new Sprite(new SpriteMaterial({ ...overAll, map, depthWrite: false }))
  halo.scale.setScalar(0.65)
  bulb.renderOrder = halo.renderOrder = 1
  // Distance 0 and decay 0 keep the light equally strong at any range. Its target stays at the
  // origin, so moving the lamp also aims it at the picture.
  const spot = new SpotLight('#ffffff', 1, 0, 1.05, 0.65, 0)
  spot.castShadow = true
  spot.shadow.mapSize.set(1024, 1024)
  Object.assign(spot.shadow, { bias: -0.0002, normalBias: 0.015 })
  Object.assign(spot.shadow.camera, { near: 0.1, far: 10 })
  const ray = new Line(new BufferGeometry(), new LineBasicMaterial({ transparent: true }))
  // The line's points change with each pose, so culling by an earlier bounding sphere could hide
  // it.
  ray.frustumCulled = false

  return {
    group: new Group().add(bulb, halo, spot, ray),
    // Returns the lamp's place for `arrange` to project. At brightness 50 the halo's opacity is
    // 0.475 and the spot's intensity 2.25; at 0 the spot is dark, but the halo keeps 0.15 so that
    // the lamp can still be found.
    set(light: Light, active: boolean) {
      const at = new Vector3().copy(pointAt(light, ORBIT))
      for (const part of [bulb, halo, spot]) part.position.copy(at)
      for (const { color } of [bulb.material, halo.material, ray.material, spot]) color.set(light.color)
      halo.material.opacity = 0.15 + (0.65 * light.brightness) / 100
      spot.intensity = (4.5 * light.brightness) / 100
      ray.geometry.setFromPoints([new Vector3(), at])
      ray.material.opacity = active ? 0.42 : 0.14
      return at
    },
  }
}

/**
 * White throughout, so the sprite's colour decides the tint; the alpha reaches 0 at radius 32,
 * which hides the square's edges.
 */
function haloTexture() {
  const surface = createSurface({ width: 64, height: 64 })
  const gradient = surface.createRadialGradient(32, 32, 0, 32, 32, 32)
  const stops = [
    [0, '#ffffff'],
    [0.18, '#ffffffcc'],
    [0.5, '#ffffff35'],
    [1, '#ffffff00'],
  ] as const
  for (const [at, color] of stops) gradient.addColorStop(at, color)
  surface.fillStyle = gradient
  surface.fillRect(0, 0, 64, 64)
  return new CanvasTexture(surface.canvas)
}
