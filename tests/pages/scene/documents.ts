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
