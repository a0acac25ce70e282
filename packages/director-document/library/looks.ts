/**
 * Holds the fixed colours and presets that give objects and lighting their looks. New mannequins
 * pick from the palette by position, so reordering it changes the colours they get.
 */
export const objectColorPalette = [
  ...['#7196ef', '#e8ab83', '#bc8cdb', '#79b6a2'],
  ...['#e0c57c', '#d48092', '#d4d6dc', '#596779'],
]

/**
 * In standard physically based shading, lower roughness gives sharper reflections, and metalness
 * near 1 tints them with the object's own colour.
 */
export const materialPresets = [
  { name: '哑光', roughness: 0.9, metalness: 0 },
  { name: '光泽', roughness: 0.2, metalness: 0 },
  { name: '金属', roughness: 0.3, metalness: 0.85 },
]

/** A preset's name is also its id. */
export const lightingPresets = [
  { name: '日光', color: '#fff5e8', azimuth: 45, elevation: 45, intensity: 2.4, globalIntensity: 0.65 },
  { name: '黄金时刻', color: '#ffba73', azimuth: 110, elevation: 12, intensity: 3, globalIntensity: 0.35 },
  { name: '月光', color: '#8caaff', azimuth: 210, elevation: 35, intensity: 1.8, globalIntensity: 0.15 },
  { name: '柔光', color: '#e6edff', azimuth: 10, elevation: 65, intensity: 1, globalIntensity: 1.2 },
].map(({ name, ...settings }) => ({ name, color: settings.color, settings }))
