/**
 * Supplies two scene documents as plain data and draws nothing itself. The first turns this table
 * into objects: a key serves as both `objType` and `halvixId`, and its place in the order decides
 * colour and position. The second sets out its objects in two rows before an orthographic camera.
 * Calls build new documents, but the first one's geometry objects are those of the table, so
 * changing them in one document would change later ones too.
 */
const SHAPES = {
  box: { width: 1, height: 1, depth: 1 },
  sphere: { radius: 0.55 },
  cylinder: { radius: 0.45, height: 1 },
  cone: { radius: 0.5, height: 1.1 },
  ring: { innerRadius: 0.25, outerRadius: 0.55 },
  torus: { radius: 0.4, tube: 0.15 },
  capsule: { radius: 0.3, length: 0.5 },
  plane: { width: 1, height: 1 },
}
/**
 * Matched to the shapes by index, so a ninth shape would need a ninth colour, or its `color` would
 * be undefined.
 */
const COLORS = ['#e5484d', '#f5a524', '#46a758', '#12a594', '#3e63dd', '#8e4ec6', '#e93d82', '#dddddd']

/** What the director hands over: all eight shapes on a floor, under five kinds of light, drawn on demand. */
export const stageDocument = (width = 960, height = 540) => ({
  sceneConfig: {
    canvasWidth: width,
    canvasHeight: height,
    scene: { background: '#202024' },
    camera: { fov: 45, position: { x: 0, y: 4, z: 7 }, lookAt: { x: 0, y: 0.3, z: 0 } },
    controls: { enabled: false },
    renderer: { antialias: true, ratioRate: 1, shadowMapEnabled: true },
    renderLoop: {
      autoResize: false,
      firstAutoResize: false,
      updateAnimations: false,
      scheduleMode: 'demand',
    },
    lights: [
      { type: 'ambient', intensity: 0.2 },
      { type: 'hemisphere', color: '#bcd4ff', groundColor: '#443322', intensity: 0.6 },
      { type: 'directional', intensity: 1.6, position: { x: 4, y: 6, z: 3 }, target: { x: 0, y: 0, z: -1 } },
      { type: 'point', color: '#ffb070', intensity: 8, position: { x: -3, y: 2.5, z: 2 }, shadow: false },
      {
        type: 'spot',
        intensity: 25,
        angle: 0.4,
        position: { x: 0, y: 5, z: 1 },
        target: { x: 2, y: 0, z: 1 },
      },
    ],
  },
  objectList: [
    {
      halvixId: 'floor',
      objType: 'box',
      geometry: { width: 9, height: 0.1, depth: 6 },
      position: { y: -0.05 },
      material: { type: 'standard', color: '#8b8d98' },
    },
    ...Object.entries(SHAPES).map(([objType, geometry], index) => ({
      halvixId: objType,
      objType,
      geometry,
      position: { x: (index % 4) * 2 - 3, y: 0.55, z: index < 4 ? 1.2 : -1.2 },
      material: { type: 'standard', color: COLORS[index], roughness: 0.6, wireframe: objType === 'capsule' },
    })),
  ],
})

/** Two rows of what only the complete engine builds. */
export const workshopDocument = () => {
  const material = (color: string) => ({ type: 'standard', color, roughness: 0.5 })
  // Has the same x and y as the cube it is combined with, so that the two share a centre.
  const ball = (x: number, radius: number) => ({
    objType: 'sphere',
    geometry: { radius },
    position: { x, y: 1 },
  })
  // Turned about two axes, so that more than the front face can be seen from z = 10. It names no
  // `objType`; the rounded box adds its own after the spread.
  const cube = (x: number, color: string) => ({
    position: { x, y: 1 },
    rotation: { x: 0.4, y: 0.6 },
    material: material(color),
  })
  // Counted in the units of the 500 by 500 geometry used with it, not in those of the scene.
  const heatMap = [
    { x: 150, y: 150, z: 200, temperature: 33 },
    { x: 400, y: 380, z: 300, temperature: 20 },
  ]
  // Brings 500 down to 500 * 0.003 = 1.5 units. The volume gets the same size from 30 * 0.05.
  const small = { x: 0.003, y: 0.003, z: 0.003 }
  // Columns stand at x = -3, -1, 1 and 3, rows at y = 1 and -1, within the camera's 2.2 up and
  // down. The line has no position of its own: its points run from x = -1.6 to -0.4, which centres
  // it on the second column.
  return {
    sceneConfig: {
      scene: { background: '#202024' },
      camera: { type: 'orthographic', top: 2.2, bottom: -2.2, position: { z: 10 } },
      lights: [
        { type: 'hemisphere', intensity: 1 },
        { type: 'directional', intensity: 2, position: { x: 2, y: 3, z: 4 } },
      ],
    },
    objectList: [
      { ...cube(-3, '#e5484d'), joins: [ball(-3, 0.65)] },
      { ...cube(-1, '#f5a524'), inters: [ball(-1, 0.65)] },
      { ...cube(1, '#46a758'), holes: [ball(1, 0.65)] },
      { ...cube(3, '#3e63dd'), objType: 'roundedbox', radius: 0.2 },
      {
        geometry: { type: 'TorusKnotGeometry', radius: 0.35, tube: 0.1 },
        material: { color: '#8e4ec6' },
        position: { x: -3, y: -1 },
        children: [
          { geometry: { type: 'IcosahedronGeometry', radius: 0.15 }, material: {}, position: { y: 0.8 } },
        ],
      },
      {
        geometry: { type: 'LineGeometry', positions: [-1.6, -1.5, 0, -1, -1, 0, -0.4, -1, 0] },
        material: { color: '#00ffff', linewidth: 8 },
      },
      { heatMap, geometry: { width: 500, height: 500 }, position: { x: 1, y: -1 }, scale: small },
      {
        heatMap: [{ x: 15, y: 15, z: 15, temperature: 30 }],
        geometry: { width: 30, height: 30, depth: 30 },
        volumeRender: { steps: 32, alphaGain: 0.01 },
        position: { x: 3, y: -1 },
        scale: { x: 0.05, y: 0.05, z: 0.05 },
      },
    ],
  }
}
