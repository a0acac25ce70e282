import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { finite, kindKey, numeric, overlay, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import { readPosition, readRotation, readScale } from '#renderer/scene-engine/basics/vectors'
import { addRecordObject, applyRecordVisibility } from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { createMarkupElement } from '#renderer/scene-engine/complete/panels/safe-markup'
import { isRecord } from '#contracts/json'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Object3D } from 'three'
import { CSS3DObject } from 'three/addons/renderers/CSS3DRenderer.js'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    css3dPanels: ReturnType<typeof createCss3dPanelSlot>
  }
}

/** Through it a panel that is added to a running scene finds its layer. */
export const createCss3dPanelSlot = () => ({
  onAdded: undefined as ((element: HTMLElement) => void) | undefined,
  clear() {
    this.onAdded = undefined
  },
})

export const PANEL_CLASS = 'halvix-css3d-panel'
const TEXT_COLOR = '#e8eaed'
const DEFAULT_SIZE = { width: 400, height: 300 }
const UNITS_PER_PIXEL = 0.05

/** A framed page may neither run scripts nor take the window away from the app. */
const REFUSED_RIGHTS = /^allow-(scripts|top-navigation.*)$/i

/** Live page content in the scene; null without a record or a parent. */
export function createCss3dPanel(record: unknown, parent: Object3D | null) {
  if (!isRecord(record) || !parent) return null
  const panel = new CSS3DObject(createPanelElement(record))
  placeCss3dPanel(panel, record)
  applyRecordVisibility(panel, record)
  addRecordObject(panel, Object.assign(record, { objType: 'css3dPanel' }), parent)
  completeContext(parent).css3dPanels.onAdded?.(panel.element)
  return panel
}

/** The library takes an element out of the page only with the object that was removed itself. */
export function disposeCss3dPanel(object: Object3D) {
  if (!(object instanceof CSS3DObject)) return false
  object.element.remove()
  object.clear()
  return true
}

/** Unless the record has a scale, its width in the scene follows from the element's. */
export function placeCss3dPanel(object: Object3D, record: ObjectRecord) {
  const panel = recordOf(record.panel)
  const { width } = panelSize(record)
  const factor = (finite(record.panelWidth) ?? width * UNITS_PER_PIXEL) / width
  const { x, y, z } = readRotation(record.rotation ?? panel.rotation)
  object.position.copy(readPosition(record.position ?? panel.position))
  object.rotation.set(x, y, z)
  object.scale.copy(readScale(record.scale ?? panel.scale, { x: factor, y: factor, z: factor }))
}

const panelSize = ({ width, height }: ObjectRecord) => ({
  width: Math.max(40, finite(width) ?? DEFAULT_SIZE.width),
  height: Math.max(30, finite(height) ?? DEFAULT_SIZE.height),
})

function createPanelElement(record: ObjectRecord) {
  const { width, height } = panelSize(record)
  const css = (value: unknown, fallback: string) => trimmed(value) || fallback
  const element = document.createElement('div')
  element.className = PANEL_CLASS
  Object.assign(element.style, {
    ...{ display: 'block', boxSizing: 'border-box', overflow: 'hidden' },
    ...{ width: `${width}px`, height: `${height}px` },
    background: css(record.backColor, css(record.backgroundColor, 'rgba(32, 36, 44, 0.92)')),
    color: css(record.color, TEXT_COLOR),
    borderRadius: `${numeric(record.borderRadius) || 6}px`,
    border: css(record.border, '1px solid rgba(255,255,255,0.12)'),
    font: css(record.font, '14px Microsoft YaHei, Arial, sans-serif'),
  })
  const { type, src, sandbox, html } = overlay(record.content)
  if (kindKey(type) !== 'url') element.append(createMarkupElement(html))
  else if (!trimmed(src)) element.textContent = '[css3dPanel] missing content.src'
  else element.append(createFrame(normalizeAssetUrl(src), sandbox, record))
  return element
}

function createFrame(address: string, sandbox: unknown, { name, refName }: ObjectRecord) {
  const frame = document.createElement('iframe')
  const rights = trimmed(sandbox).split(/\s+/)
  // before the address, or the page would begin to load with every right
  frame.setAttribute('sandbox', rights.filter(right => !REFUSED_RIGHTS.test(right)).join(' '))
  frame.loading = 'lazy'
  frame.title = trimmed(name) || trimmed(refName) || 'css3dPanel'
  Object.assign(frame.style, { width: '100%', height: '100%', border: 'none' })
  frame.src = address
  return frame
}
