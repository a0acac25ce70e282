import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { clamp, numeric } from '#renderer/scene-engine/basics/values'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import { drawCanvasText } from '#renderer/scene-engine/complete/text/canvas-text'
import { applyUiTextureSampling } from '#renderer/scene-engine/complete/textures/sampling'
import { CanvasTexture, TextureLoader, type Texture } from 'three'
import { captureHtmlPanel } from './html-picture.ts'
import { textureSizeOf, withOpacity, type PanelRecord } from './panel-record.ts'
import { resolvePanelTextStyle } from './text-style.ts'

/** What a panel shows. A picture or HTML may also change the panel's size in the record. */
export async function createPanelTexture(record: PanelRecord, scope: Scope): Promise<Texture> {
  if (record.type === 'img') return picture(record, scope)
  if (record.type !== 'html') return text(record, scope)
  const canvas = await captureHtmlPanel(record, scope)
  if (canvas.width > 0 && record.panelWidth)
    record.panelHeight = (record.panelWidth * canvas.height) / canvas.width
  return finish(new CanvasTexture(canvas), record, scope)
}

async function picture(record: PanelRecord, scope: Scope) {
  const url = normalizeAssetUrl(record.text)
  const loaded = await new TextureLoader().loadAsync(url).catch(error => {
    // the browser's own error doesn't say which picture it was
    throw new Error(`the picture of the panel can't be loaded: ${url}`, { cause: error })
  })
  if (record.opacity >= 1 || record.opacityByPanel === true) return finish(loaded, record, scope)
  const image = loaded.image as HTMLImageElement
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: Math.max(1, image.width), height: Math.max(1, image.height) })
  const context = canvas.getContext('2d')!
  context.globalAlpha = record.opacity
  context.drawImage(image, 0, 0)
  loaded.dispose()
  return finish(new CanvasTexture(canvas), record, scope)
}

function finish(texture: Texture, record: PanelRecord, scope: Scope) {
  const scale = (value: unknown, fallback: number) => clamp(numeric(value) ?? fallback, 0.1, 10)
  const both = scale(record.contentScale, 1)
  record.panelWidth *= scale(record.contentScaleX, both)
  record.panelHeight *= scale(record.contentScaleY, both)
  return applyUiTextureSampling(trackDisposable(texture), record, { runtimeScope: scope })
}

function text(record: PanelRecord, scope: Scope) {
  const size = textureSizeOf(record)
  const { backColor, opacity, borderRadius, textAlign, textVerticalAlign } = record
  const { font, lineHeight, padding } = resolvePanelTextStyle(record, size)
  return drawCanvasText(
    {
      ...record,
      ...size,
      str: record.text,
      fillStyle: record.color,
      backgroundColor: record.opacityByPanel === true ? backColor : withOpacity(backColor, opacity),
      borderRadius,
      font,
      textBaseline: textVerticalAlign as CanvasTextBaseline,
      textAlign: textAlign as CanvasTextAlign,
      x: padding,
      padding,
      lineHeight,
    },
    scope,
  )
}
