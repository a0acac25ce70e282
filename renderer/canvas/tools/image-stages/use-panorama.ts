/*
 * Holds the state of a panorama preview and connects it to a stage that draws it. Changes from
 * controls and agents meet in `change`, which keeps them within limits; a watcher then asks for a
 * frame. Captures borrow the stage's renderer, copy each view onto a sheet, and give the canvas
 * back to the preview before encoding.
 */
import { clamp } from '@vueuse/core'
import { computed, nextTick, reactive, ref, watch, type Ref } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { useNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { createSurface, encodeSurface } from '#renderer/canvas/tools/drawing-surface'
import type { PanoramaMode } from './panorama-view.ts'
import {
  CAPTURE_SIZE,
  defaultPanoramaView,
  fovLimits,
  normalizeLook,
  panoramaCaptureViews,
  type Look,
  type PanoramaCapture,
  type PanoramaViewSettings,
} from './panorama-view.ts'
import { translateUi } from '#renderer/i18n'
import { getPanoramaViewTool, setPanoramaViewTool } from './panorama-functions.ts'
import { createPanoramaScene } from './panorama-scene.ts'
import { useStage } from './use-stage.ts'

/**
 * `mode` is read once at setup, while `src` and `disabled` are called whenever their current value
 * is needed.
 */
export type PanoramaOptions = {
  viewport: Readonly<Ref<HTMLElement | null>>
  mode: PanoramaMode
  src: () => string
  disabled: () => boolean
}

const NOT_READY = '全景预览尚未就绪或正在处理'
/**
 * Twelve views make a sheet of 4 × 3, or 5120 × 2160 pixels; four make 2 × 2.
 */
const COLUMNS = { 1: 1, 4: 2, 12: 4 }

/** Where one looks in a panorama, how it is corrected, and pictures of that. Agents can do the same meanwhile. */
export function usePanorama({ viewport, mode, src, disabled }: PanoramaOptions) {
  const view = reactive(defaultPanoramaView())
  const limits = ref(fovLimits(mode))
  const capturing = ref(false)
  const { scene, show, draw } = createPanoramaScene(mode)

  // The normalized look and clamped `fov` are assigned last, so they win over the raw values. In a
  // cylinder, yaw −90 with pitch 30 becomes 270 and 0.
  function change(changes: Partial<PanoramaViewSettings>) {
    const next = { ...view, ...changes }
    Object.assign(view, next, normalizeLook(mode, next), {
      fov: clamp(next.fov, limits.value.min, limits.value.max),
    })
  }
  // Corrections stay. The 60 is still clamped: a cylinder picture of aspect 8 allows about 42.
  const resetView = () => change({ yaw: 0, pitch: 0, fov: 60 })

  const stage = useStage({
    viewport,
    scene,
    src,
    show(texture) {
      show(texture)
      // Has to come before the reset, which clamps to these limits.
      if (texture) limits.value = fovLimits(mode, texture.image.naturalWidth / texture.image.naturalHeight)
      resetView()
    },
    draw: renderer => draw(renderer, view),
  })
  // Several changes before the next frame lead to one drawing.
  watch(view, stage.requestFrame)
  const ready = computed(() => stage.picture.value === 'shown' && !stage.unavailable.value)

  /** Each is copied as soon as it is drawn, while the drawing is still there. */
  function photograph(looks: Look[], columns: number) {
    // `capture` makes sure that there is a renderer before each call.
    const renderer = stage.renderer.value!
    const { width, height } = CAPTURE_SIZE
    const sheet = createSurface(
      { width: width * columns, height: (height * looks.length) / columns },
      '无法创建截图画布',
    )
    renderer.setSize(width, height, false)
    for (const [index, look] of looks.entries()) {
      // Works on a copy, so the preview's own view stays put, and takes the corrected picture even
      // while the original is being shown.
      draw(renderer, { ...view, ...look, showOriginal: false })
      // Drawing in a lost context fails silently and would leave an empty picture in the sheet.
      if (renderer.getContext().isContextLost())
        throw failure('图形上下文已中断，请重新打开预览后再截图', 500)
      // Fills row by row: with 4 columns, index 5 lands at (1280, 720).
      sheet.drawImage(renderer.domElement, (index % columns) * width, Math.floor(index / columns) * height)
    }
    return sheet
  }

  // A cylinder's pitch is always 0, so its label leaves it out.
  function labelOf({ yaw, pitch }: Look) {
    const around = translateUi(msg`水平 ${Math.round(yaw)}°`)
    return mode === 'sphere' ? `${around} · ${translateUi(msg`俯仰 ${Math.round(pitch)}°`)}` : around
  }

  async function capture(): Promise<PanoramaCapture> {
    // A second capture is refused while one runs, as both would resize the same canvas.
    if (!ready.value || capturing.value) throw failure(NOT_READY, 409)
    const { captureCount: count, captureLayout } = view
    // Directions are fixed here, so turning the preview while images are encoded doesn't shift the
    // later ones.
    const [looks, columns, shown] = [panoramaCaptureViews(mode, count, view), COLUMNS[count], src()]
    // Four separate views become four sheets of one look each; combined, they become one sheet of
    // four.
    const sheets =
      count > 1 && captureLayout === 'combined'
        ? [{ looks, columns, label: translateUi(msg`${count}宫格全景截图`) }]
        : looks.map(look => ({ looks: [look], columns: 1, label: labelOf(look) }))
    const images: PanoramaCapture['images'] = []
    capturing.value = true
    try {
      for (const { looks, columns, label } of sheets) {
        await nextTick()
        // During the waits the preview may have closed or moved to another picture; this keeps one
        // capture from mixing two.
        if (!stage.renderer.value || src() !== shown) throw failure('图片已更新，请重新截图', 409)
        const sheet = photograph(looks, columns)
        // Restores the canvas's size and view in the same turn, before the browser can paint a
        // captured view.
        stage.drawNow()
        const { width, height } = sheet.canvas
        images.push({ blob: await encodeSurface(sheet, '截图编码失败，请重试'), width, height, label })
      }
      return { images, columns, count }
    } finally {
      // Also after a failure, or each later capture would be refused.
      capturing.value = false
      stage.requestFrame()
    }
  }

  const { register } = useNodeTools()
  // Hands out a copy, so that the receiver can't alter the live view.
  const answer = () => ({ ready: ready.value, mode, settings: { ...view } })
  register({ ...getPanoramaViewTool, execute: answer })
  register({
    ...setPanoramaViewTool,
    // Refuses a `fov` out of range where `change` would quietly clamp it, so the agent learns the
    // range. If `fov` is left out, the current one is checked.
    execute(changes) {
      if (!ready.value || disabled()) throw failure(NOT_READY, 409)
      const { min, max } = limits.value
      const { fov = view.fov } = changes
      if (fov < min || fov > max) throw failure(msg`当前视野范围 ${String(min)}–${String(max)}`)
      change(changes)
      return answer()
    },
  })

  return { stage, view, limits, ready, capturing, change, resetView, capture, labelOf }
}
