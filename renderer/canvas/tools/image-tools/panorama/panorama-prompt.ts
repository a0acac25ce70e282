import type { PanoramaMode } from '#renderer/canvas/tools/image-stages/panorama-view'

const SHAPES = {
  sphere:
    'Output a 720-degree full spherical panorama as one equirectangular image with a strict 2:1 aspect ratio, covering 360 degrees of longitude and 180 degrees of latitude. Include the complete zenith and nadir, with the horizon vertically centered. The left and right edges must join seamlessly. Deliver a flat equirectangular texture ready to map onto the inside of a sphere.',
  cylinder:
    'Output a 360-degree horizontal cylindrical panorama as one image with a strict 4:1 aspect ratio. Cover a complete horizontal revolution, and keep the horizon level and vertically centered. The left and right edges must join seamlessly. Deliver a flat cylindrical texture ready to map onto the inside of a cylinder.',
}

export const buildPanoramaPrompt = (mode: PanoramaMode) =>
  [
    'Use reference image {{ref 1}} to reconstruct and extend the same environment around a single stationary camera position. Preserve the scene identity, subjects, materials, colors, lighting and visual style. Infer unseen surroundings consistently.',
    SHAPES[mode],
    'Produce one continuous panorama without panels, grids, borders, seams, labels, text, watermarks, cameras or interface controls. Do not output a little-planet view, fisheye view or a picture of a panorama viewer.',
  ].join('\n')
