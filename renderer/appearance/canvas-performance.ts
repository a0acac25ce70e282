/** `smooth` draws the canvas plainly, `quality` with everything, `auto` as the machine allows. */
export type CanvasPerformance = 'auto' | 'smooth' | 'quality'

export const normalizeCanvasPerformance = (value: unknown): CanvasPerformance =>
  value === 'smooth' || value === 'quality' ? value : 'auto'

/** Marks the page for the plain drawing of the canvas, which its styles read. */
export function applyCanvasPerformance(mode: CanvasPerformance) {
  const lite = mode === 'smooth' || (mode === 'auto' && shouldUseCanvasLite())
  document.documentElement.toggleAttribute('data-canvas-lite', lite)
  return lite
}

let weakMachine: boolean | undefined

function shouldUseCanvasLite() {
  const { hardwareConcurrency = 8, deviceMemory = 8 } = navigator as Navigator & { deviceMemory?: number }
  return (weakMachine ??= hardwareConcurrency <= 4 || deviceMemory <= 4 || drawsInSoftware())
}

function drawsInSoftware() {
  const context = document.createElement('canvas').getContext('webgl')
  const info = context?.getExtension('WEBGL_debug_renderer_info')
  const renderer = info ? String(context!.getParameter(info.UNMASKED_RENDERER_WEBGL)) : ''
  context?.getExtension('WEBGL_lose_context')?.loseContext()
  return /swiftshader|llvmpipe|software|basic render/i.test(renderer)
}
