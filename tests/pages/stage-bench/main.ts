import {
  AmbientLight,
  BoxGeometry,
  DirectionalLight,
  GridHelper,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  PerspectiveCamera,
  PlaneGeometry,
  Scene,
  ShadowMaterial,
  WebGLRenderer,
} from 'three'
import { OrbitControls } from 'three/addons/controls/OrbitControls.js'

// What the director's editor draws of 100 boxes and 20 cameras, with the bare library, at every frame.
const [width, height] = location.search.slice(1).split('x').map(Number) as [number, number]
const renderer = new WebGLRenderer({ antialias: true })
renderer.setSize(width, height)
renderer.shadowMap.enabled = true
document.body.append(renderer.domElement)

const sun = Object.assign(new DirectionalLight('#fff', 2), { castShadow: true })
sun.position.set(10, 16, 12)
sun.shadow.mapSize.set(2048, 2048)
Object.assign(sun.shadow.camera, { left: -10, right: 10, top: 10, bottom: -10 })
const scene = new Scene().add(new AmbientLight('#fff', 0.8), sun, new GridHelper(80, 80))
for (const material of [new MeshBasicMaterial({ color: '#121214' }), new ShadowMaterial({ opacity: 0.35 })])
  scene.add(
    Object.assign(new Mesh(new PlaneGeometry(200, 200).rotateX(-Math.PI / 2), material), {
      receiveShadow: true,
    }),
  )
for (let index = 0; index < 120; index++) {
  const solid = index < 100
  const box = new Mesh(
    new BoxGeometry(0.5, 0.5, 0.5),
    solid ? new MeshStandardMaterial() : new MeshBasicMaterial({ transparent: true }),
  )
  box.position.set((index % 10) - 4.5, solid ? 0.25 : 2, (Math.floor(index / 10) % 10) - 4.5)
  scene.add(Object.assign(box, { castShadow: solid, receiveShadow: solid }))
}

const camera = new PerspectiveCamera(55, width / height)
camera.position.set(6, 1, 10)
new OrbitControls(camera, renderer.domElement)
renderer.setAnimationLoop(() => renderer.render(scene, camera))
