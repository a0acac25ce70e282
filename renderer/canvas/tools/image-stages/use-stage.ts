import { useEventListener, useResizeObserver } from '@vueuse/core'
import { Material, SRGBColorSpace, Texture, WebGLRenderer, type Mesh, type Scene } from 'three'
import { computed, onBeforeUnmount, onMounted, ref, shallowRef, watch, type Ref } from 'vue'
import { untilNextRun } from '#renderer/kit'
import { loadImage } from '#renderer/media'

export type StageOptions = {
  /** Gets the drawing, which is as large as it. */
  viewport: Readonly<Ref<HTMLElement | null>>
  scene: Scene
  src: () => string
  /** Is given the picture, and nothing while there is none. */
  show: (texture: Texture<HTMLImageElement> | undefined) => void
  /** Once, if the device can draw in three dimensions. */
  setUp?: (renderer: WebGLRenderer) => void
  draw: (renderer: WebGLRenderer, aspect: number) => void
}

/** A scene around a picture. It is drawn when asked for, never in a loop, and gives all back when it goes. */
export function useStage({ viewport, scene, src, show, setUp, draw }: StageOptions) {
  const renderer = shallowRef<WebGLRenderer>()
  /** The device can't draw the scene, or can't for now. */
  const unavailable = ref(false)
  const picture = ref<'none' | 'loading' | 'shown' | 'failed'>('none')
  let frame = 0

  function drawNow() {
    cancelAnimationFrame(frame)
    frame = 0
    const { clientWidth: width = 0, clientHeight: height = 0 } = viewport.value ?? {}
    if (!renderer.value || unavailable.value || !width || !height) return
    const [across, down] = [width, height].map(side => Math.round(side * Math.min(devicePixelRatio, 2)))
    const { domElement } = renderer.value
    if (domElement.width !== across || domElement.height !== down)
      renderer.value.setSize(across!, down!, false)
    draw(renderer.value, width / height)
  }
  const requestFrame = () => void (frame ||= requestAnimationFrame(drawNow))

  onMounted(() => {
    try {
      renderer.value = new WebGLRenderer({ alpha: true, antialias: true })
    } catch {
      unavailable.value = true // the stage says so, and its controls go on working
      return
    }
    const { domElement } = renderer.value
    domElement.ariaHidden = 'true'
    domElement.style.cssText = 'position: absolute; inset: 0; width: 100%; height: 100%'
    viewport.value!.prepend(domElement)
    setUp?.(renderer.value)
    requestFrame()
  })
  const canvas = computed(() => renderer.value?.domElement)
  useEventListener(canvas, 'webglcontextlost', () => (unavailable.value = true))
  useEventListener(canvas, 'webglcontextrestored', () => {
    unavailable.value = false
    requestFrame()
  })
  useResizeObserver(viewport, requestFrame)

  watch(
    src,
    async address => {
      const signal = untilNextRun()
      show(undefined)
      picture.value = address ? 'loading' : 'none'
      requestFrame()
      if (!address) return
      try {
        show(await loadImageTexture(address, signal))
        picture.value = 'shown'
        requestFrame()
      } catch {
        if (!signal.aborted) picture.value = 'failed'
      }
    },
    { immediate: true },
  )

  onBeforeUnmount(() => {
    cancelAnimationFrame(frame)
    scene.traverse(object => {
      const { geometry, material, dispose } = object as Mesh & { dispose?: () => void }
      geometry?.dispose()
      if (material instanceof Material) material.dispose()
      dispose?.call(object) // lights and their shadows
    })
    renderer.value?.dispose()
    renderer.value?.forceContextLoss() // a page may hold only a few
    renderer.value = undefined
  })

  return { renderer, unavailable, picture, requestFrame, drawNow }
}

/** The texture lives until the signal aborts. */
async function loadImageTexture(address: string, signal: AbortSignal) {
  const { image, release } = await loadImage(address, signal, 'anonymous')
  if (signal.aborted) release()
  signal.throwIfAborted()
  const texture = Object.assign(new Texture(image), { colorSpace: SRGBColorSpace, needsUpdate: true })
  signal.addEventListener('abort', () => {
    texture.dispose()
    release()
  })
  return texture
}
