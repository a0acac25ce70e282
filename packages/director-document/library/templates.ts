/*
 * Builds props and whole rooms as flat lists of scene objects, mostly out of plain boxes. Builders
 * centre their parts near the origin with Y measured from the floor, group them under one name,
 * and sets shift finished groups into place. Two tables hold the builders, and the lists of
 * choices and the lookups by id both read from them. Building happens on each call, so two chairs
 * in one room do not share ids.
 */
import { groupIntoAssembly, offsetObjects } from '#director-document/edits/assemblies'
import { vector } from '#director-document/math/vectors'
import type { Translate } from '#director-document/records'
import type { SceneObject } from '#director-document/schema/scene'

type Triple = [number, number, number]

/** By its centre and its width, height and depth. */
export const libraryBox = (
  name: string,
  centre: Triple,
  [width, height, depth]: Triple,
  color = '#9399a5',
): SceneObject => ({
  halvixId: crypto.randomUUID(),
  name,
  objType: 'box',
  geometry: { width, height, depth },
  position: vector(...centre),
  material: { type: 'standard', color, roughness: 0.8 },
})

/**
 * Takes id, position and material from a unit box and replaces only its type and geometry. The
 * centre stays at Y 0.5, so a shape has to be 1 high to touch the floor, as a sphere of radius 0.5
 * is.
 */
const solid = (name: string, objType: SceneObject['objType'], geometry: SceneObject['geometry']) => [
  { ...libraryBox(name, [0, 0.5, 0], [1, 1, 1]), objType, geometry },
]

/**
 * Mirrors one leg over X and Z into four. The centre's Y is half the leg's height, as 0.22 for
 * 0.44, so that the feet end at 0.
 */
const legs = (name: string, [x, y, z]: Triple, size: Triple, color: string) =>
  [-x, x].flatMap(across => [-z, z].map(deep => libraryBox(name, [across, y, deep], size, color)))

/**
 * The offset comes after grouping, so the parts keep their places relative to each other. Seat
 * top: 0.46 + 0.04 = 0.5.
 */
export function buildChair(x = 0, z = 0) {
  const parts = [
    libraryBox('椅面', [0, 0.46, 0], [0.5, 0.08, 0.5], '#a88b72'),
    libraryBox('椅背', [0, 0.8, -0.23], [0.5, 0.65, 0.06], '#a88b72'),
    ...legs('椅腿', [0.19, 0.22, 0.19], [0.045, 0.44, 0.045], '#555b65'),
  ]
  return offsetObjects(groupIntoAssembly(parts, '椅子'), vector(x, 0, z))
}

function buildTable() {
  const top = libraryBox('桌面', [0, 0.76, 0], [1.8, 0.09, 0.85], '#ae9278')
  return groupIntoAssembly([top, ...legs('桌腿', [0.78, 0.36, 0.3], [0.06, 0.72, 0.06], '#505663')], '桌子')
}

function buildCoffeeTable() {
  const top = libraryBox('茶几面', [0, 0.4, 0], [1.2, 0.06, 0.6], '#ae9278')
  return groupIntoAssembly(
    [top, ...legs('茶几腿', [0.54, 0.185, 0.24], [0.05, 0.37, 0.05], '#505663')],
    '茶几',
  )
}

/**
 * The arms are centred on the ends of the cushion, at ±1.05, which makes the whole 2.3 wide.
 */
function buildSofa() {
  const parts = [
    libraryBox('沙发坐垫', [0, 0.3, 0.02], [2.1, 0.3, 0.6], '#738b97'),
    libraryBox('沙发靠背', [0, 0.75, -0.34], [2.1, 0.66, 0.2], '#738b97'),
    ...[-1.05, 1.05].map(x => libraryBox('沙发扶手', [x, 0.55, 0], [0.2, 0.6, 0.9], '#738b97')),
  ]
  return groupIntoAssembly(parts, '沙发')
}

/**
 * The lintel is 1.32 wide, 1.2 between the post centres plus one post width, so its ends are flush
 * with the outer faces. The opening is 1.08 wide.
 */
function buildDoor() {
  const parts = [
    libraryBox('门框左侧', [-0.6, 1.2, 0], [0.12, 2.4, 0.2]),
    libraryBox('门框右侧', [0.6, 1.2, 0], [0.12, 2.4, 0.2]),
    libraryBox('门框上沿', [0, 2.4, 0], [1.32, 0.12, 0.2]),
  ]
  return groupIntoAssembly(parts, '门框')
}

function buildStairs() {
  // Each step is a full block from the floor up: n = 3 is 0.8 high, centred at 0.4, at Z −1.05.
  // Subtracting from 0 keeps the first step's Z at 0, where negating would give −0.
  const step = (n: number) => libraryBox('台阶', [0, (n + 1) * 0.1, 0 - n * 0.35], [2, (n + 1) * 0.2, 0.35])
  return groupIntoAssembly([0, 1, 2, 3].map(step), '台阶')
}

type Template = { name: string; build(): SceneObject[] }

/**
 * Keys are the public kinds, and their order is that of the catalogue. The key `box` has to stay,
 * as unknown kinds fall back to it.
 */
const props: Record<string, Template> = {
  box: { name: '立方体', build: () => [libraryBox('立方体', [0, 0.5, 0], [1, 1, 1])] },
  sphere: {
    name: '球体',
    build: () => solid('球体', 'sphere', { radius: 0.5, widthSegments: 32, heightSegments: 24 }),
  },
  cylinder: {
    name: '圆柱',
    build: () =>
      solid('圆柱', 'cylinder', { radiusTop: 0.4, radiusBottom: 0.4, height: 1, radialSegments: 32 }),
  },
  wall: { name: '墙体', build: () => [libraryBox('墙体', [0, 1.5, -2], [4, 3, 0.15], '#c8c3ba')] },
  chair: { name: '椅子', build: buildChair },
  table: { name: '桌子', build: buildTable },
  sofa: { name: '沙发', build: buildSofa },
  door: { name: '门框', build: buildDoor },
  stairs: { name: '台阶', build: buildStairs },
  platform: { name: '舞台', build: () => [libraryBox('舞台', [0, 0.15, 0], [4, 0.3, 3])] },
}

/**
 * The key `corridor` has to stay, as unknown ids fall back to it.
 */
const sets: Record<string, Template & { color: string }> = {
  studio: {
    name: '摄影棚',
    color: '#353c4b',
    build: () => [
      libraryBox('背景墙', [0, 2, -3], [8, 4, 0.12], '#afb3bf'),
      libraryBox('摄影台', [0, 0.1, 0], [4, 0.2, 3], '#777d8b'),
    ],
  },
  interview: {
    name: '双人访谈',
    color: '#705d4b',
    build: () => [
      ...buildChair(-1.2),
      ...buildChair(1.2),
      ...offsetObjects(buildTable(), vector(0, 0, 1.1)),
      libraryBox('访谈背景', [0, 1.7, -2], [7, 3.4, 0.15], '#7f736c'),
    ],
  },
  living: {
    name: '客厅',
    color: '#69817d',
    // The side wall runs from Z −1.925, the front face of the back wall, to 3, so the two meet
    // without overlapping. Its outer face at X −3.5 is flush with the back wall's end.
    build: () => [
      ...buildSofa(),
      ...offsetObjects(buildCoffeeTable(), vector(0, 0, 1.25)),
      libraryBox('客厅后墙', [0, 1.5, -2], [7, 3, 0.15], '#c5c0b4'),
      libraryBox('客厅侧墙', [-3.425, 1.5, 0.5375], [0.15, 3, 4.925], '#afbbb5'),
    ],
  },
  corridor: {
    name: '走廊',
    color: '#707d96',
    // The inner faces of the walls lie at ±1.61, which is why the beams are 3.22 wide.
    build: () => [
      libraryBox('走廊左墙', [-1.7, 1.6, 0], [0.18, 3.2, 10], '#b4b9c4'),
      libraryBox('走廊右墙', [1.7, 1.6, 0], [0.18, 3.2, 10], '#b4b9c4'),
      ...[-3, 0, 3].map(z => libraryBox('横梁', [0, 3.12, z], [3.22, 0.15, 0.2], '#7b8596')),
    ],
  },
}

export const stagePropCatalog = Object.entries(props).map(([id, { name }]) => ({ id, name, symbol: id }))
export const scenePresets = Object.entries(sets).map(([id, { name, color }]) => ({ id, name, color }))

/** New objects with new ids. Their names are keys until `localizeTemplateNames` words them. */
export const buildPropTemplate = (kind: string) => props[Object.hasOwn(props, kind) ? kind : 'box']!.build()
/**
 * The own-key test keeps inherited names such as `constructor` from being looked up as a set.
 */
export const buildScenePreset = (id: string) => sets[Object.hasOwn(sets, id) ? id : 'corridor']!.build()

/**
 * Returns new objects. A name or an assembly is put back only where there was one, so no key with
 * an undefined value appears.
 */
export const localizeTemplateNames = (objects: SceneObject[], translate: Translate) =>
  objects.map(({ name, assembly, ...object }): SceneObject => ({
    ...object,
    ...(name && { name: translate(name) }),
    ...(assembly && { assembly: { ...assembly, name: translate(assembly.name) } }),
  }))
