/*
 * Draws a scene's CSS3D panels in an element above the WebGL canvas and decides whether a press
 * goes to a panel or to the camera's controls. When a scene is ready, the state is made from the
 * load event and kept on the deployed runtime. The after-render event then draws it with that
 * event's scene and camera, and teardown removes it and sets it to null. A scene without panels
 * has no state, and a panel added later makes one.
 */
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import { finite, kindKey, numeric, recordOf } from '#renderer/scene-engine/basics/values'
import { resolveSceneExtensions } from '#renderer/scene-engine/complete/assets/texture-url-cache'
import { windowSize } from '#renderer/scene-engine/basics/platform'
import type { LifecycleBus } from '#renderer/scene-engine/load/lifecycle-bus'
import {
  FRAME_EVENTS,
  LOAD_EVENTS,
  TEARDOWN_EVENTS,
  type LoadEvent,
} from '#renderer/scene-engine/load/lifecycle-events'
import type { LoadedScene } from '#renderer/scene-engine/load/load-options'
import type { Camera, Scene, WebGLRenderer } from 'three'
import { CSS3DObject, CSS3DRenderer } from 'three/addons/renderers/CSS3DRenderer.js'

declare module '#renderer/scene-engine/load/load-options' {
  interface RuntimeParts {
    css3d?: Css3dState | null
  }
}

/** Who gets the pointer over a panel: the camera's controls, the panel, or whichever was pressed first. */
export type PointerPolicy = 'orbit' | 'panel' | 'auto'
type Size = { width?: number; height?: number }
type SwitchableControls = { enabled?: boolean }
export type Css3dState = NonNullable<ReturnType<typeof createCss3dState>>

const POLICIES: PointerPolicy[] = ['orbit', 'panel', 'auto']
const EXTENSION = 'css3d'

/** An element above the canvas in which the scene's panels are drawn. */
function createCss3dLayer({
  renderer,
  canvas = renderer?.domElement,
}: {
  renderer?: WebGLRenderer
  canvas?: HTMLCanvasElement
}) {
  const cssRenderer = new CSS3DRenderer()
  const { domElement } = cssRenderer
  const stacking = canvas ? getComputedStyle(canvas).zIndex : ''
  // The layer goes one step above the canvas. A computed z-index of 'auto' or '' counts as 1 and
  // gives 2, while 5 gives 6.
  const above = (numeric(stacking === 'auto' || stacking === '' ? 1 : stacking) ?? 1) + 1
  Object.assign(domElement.style, {
    position: 'absolute',
    top: '0',
    left: '0',
    pointerEvents: 'none',
    zIndex: above,
  })
  // Width and height fall back separately, from the given number to the canvas's client size and
  // then to the window. Because of ||, a 0 falls through as well, as with a canvas that has no
  // layout yet.
  const resize = ({ width, height }: Size = {}) =>
    cssRenderer.setSize(
      finite(width) || canvas?.clientWidth || windowSize().width,
      finite(height) || canvas?.clientHeight || windowSize().height,
    )
  resize()
  ;(canvas?.parentElement ?? document.body).append(domElement)
  return {
    cssRenderer,
    domElement,
    resize,
    render(scene?: Scene | null, camera?: Camera | null) {
      if (!scene || !camera) return
      const { width, height } = cssRenderer.getSize()
      // the canvas may have been given another size by the page alone
      if (canvas && (canvas.clientWidth !== width || canvas.clientHeight !== height)) resize()
      cssRenderer.render(scene, camera)
    },
    dispose: () => domElement.remove(),
  }
}

function applyCss3dPointerPolicy(policy: PointerPolicy, panels: HTMLElement[], layer: HTMLElement) {
  let controls: SwitchableControls | null = null
  let wasEnabled: boolean | undefined
  // Used for the panels found at the start and for those added later, so both follow one policy. A
  // panel's own 'auto' takes effect although the layer around it is set to 'none'.
  function addPanel({ style }: HTMLElement) {
    const usable = policy === 'orbit' ? 'none' : 'auto'
    Object.assign(style, { pointerEvents: usable, touchAction: usable })
  }
  layer.style.pointerEvents = 'none'
  panels.forEach(addPanel)

  const listening = new AbortController()
  function press({ target }: Event) {
    // the layer itself takes no pointer, so this is a panel
    if (!controls || !('enabled' in controls) || target === layer) return
    // The state is noted at the first press alone. If a second finger comes down before the
    // release, enabled is already false, and noting that would leave the controls off for good.
    wasEnabled ??= controls.enabled !== false
    controls.enabled = false
  }
  // Forgetting the noted state makes a release without a press on a panel do nothing, which
  // matters because the window reports each one.
  function release() {
    if (controls && wasEnabled !== undefined) controls.enabled = wasEnabled
    wasEnabled = undefined
  }
  if (policy === 'auto') {
    const options = { capture: true, signal: listening.signal }
    layer.addEventListener('pointerdown', press, options)
    // wherever the press ends
    for (const type of ['pointerup', 'pointercancel']) window.addEventListener(type, release, options)
  }
  return {
    addPanel,
    attachControls: (attached: SwitchableControls | null) => void (controls = attached),
    dispose() {
      // Disposing during a press must give the controls back here, as the pointerup that would
      // have done so is no longer heard after the abort.
      release()
      listening.abort()
    },
  }
}

/** Null for a scene without panels, or one that switches them off. */
function createCss3dState({
  scene,
  camera,
  renderer,
  controls,
  ...event
}: Pick<
  LoadEvent,
  'scene' | 'camera' | 'renderer' | 'controls' | 'sceneConfig' | 'worldInfo' | 'sceneJson'
>) {
  if (!scene || !camera || !renderer) return null
  const panels: HTMLElement[] = []
  scene.traverse(object => object instanceof CSS3DObject && panels.push(object.element))
  // What the event carries itself goes before what stands in its scene JSON.
  const sceneConfig = event.sceneConfig ?? event.sceneJson?.sceneConfig
  const worldInfo = event.worldInfo ?? event.sceneJson?.worldInfo
  const settings = recordOf(resolveSceneExtensions(sceneConfig, worldInfo)[EXTENSION])
  if (panels.length === 0 || settings.enabled === false) return null
  // A missing or unknown policy becomes 'auto'.
  const pointerPolicy = POLICIES.find(policy => policy === kindKey(settings.pointerPolicy)) ?? 'auto'
  const layer = createCss3dLayer({ renderer })
  const pointers = applyCss3dPointerPolicy(pointerPolicy, panels, layer.domElement)
  pointers.attachControls(controls ?? null)
  return {
    pointerPolicy,
    addPanel: pointers.addPanel,
    render: () => layer.render(scene, camera),
    resize: layer.resize,
    dispose() {
      pointers.dispose()
      layer.dispose()
    },
  }
}

export function wireCss3d(bus: LifecycleBus) {
  let runtime: LoadedScene | undefined
  bus.on(LOAD_EVENTS.onSceneReady, {
    name: 'css3d:bootstrap',
    priority: 0,
    handler(event) {
      const { deployed } = event
      if (!deployed) return
      runtime = deployed
      // For a later panel, an existing state just sets the pointer styles. Without one the whole
      // state is tried again, and its walk through the scene finds the panel, because
      // createCss3dPanel adds it to its parent before it calls onAdded. Where the settings switch
      // panels off, the result stays null.
      deployed.css3d = createCss3dState(event)
      // the first panel may also come later
      completeContext(deployed.runtimeContext).css3dPanels.onAdded = element =>
        deployed.css3d ? deployed.css3d.addPanel(element) : void (deployed.css3d = createCss3dState(event))
    },
  })
  bus.on(FRAME_EVENTS.afterRender, {
    name: 'css3d:render',
    priority: 0,
    handler: () => runtime?.css3d?.render(),
  })
  bus.on(TEARDOWN_EVENTS.beforeDispose, {
    name: 'css3d:dispose',
    priority: 1000, // whoever else says goodbye still finds the panels
    handler() {
      runtime?.css3d?.dispose()
      // With null here, a frame that is still drawn after the teardown skips the panels.
      if (runtime) runtime.css3d = null
    },
  })
}
