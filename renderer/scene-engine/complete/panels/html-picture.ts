import { sharedLoadingManager } from '#renderer/scene-engine/complete/assets/loading-status'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import { textureSizeOf, withOpacity, type PanelRecord } from './panel-record.ts'
import { createMarkupElement } from './safe-markup.ts'

const IMAGE_BACKGROUND = /background[^:;]*:[^;]*(url|gradient)\(/i

let captures = 0

/** Draws a panel's HTML off screen, and gives the picture. */
export async function captureHtmlPanel(record: PanelRecord, scope: Scope) {
  const { width, height } = textureSizeOf(record)
  const { opacity, borderRadius, backColor } = record
  const isDrawnIn = record.opacityByPanel !== true
  const content = createMarkupElement(record.text)
  if (opacity < 1 && isDrawnIn && record.htmlOpacity !== false) fadeBackgrounds(content, opacity)
  const background = !backColor || backColor === 'none' ? '#fff' : backColor
  // margins that reach out of the page would push its end out of the picture
  content.style.display = 'flow-root'
  const page = document.createElement('div')
  page.id = `tempCanvasParent${++captures}`
  Object.assign(page.style, {
    boxSizing: 'border-box',
    width: `${width}px`,
    minHeight: `${height}px`,
    color: 'black',
    background: String(isDrawnIn ? withOpacity(background, opacity) : background),
    ...(borderRadius > 0 && { borderRadius: `${borderRadius}px`, overflow: 'hidden' }),
  })
  page.append(content)
  // holds whatever the markup's own styles try to move
  const shelf = document.createElement('div')
  shelf.style.cssText = 'position: fixed; left: -10000px; top: 0; pointer-events: none; contain: layout paint'
  shelf.append(page)

  const item = `infoPanelHtml:${captures}`
  document.body.append(shelf)
  sharedLoadingManager.itemStart(item)
  try {
    return await completeContext(scope).infoPanelDeploy.passGate(async () => {
      const { domToCanvas } = await import('modern-screenshot')
      // a picture that isn't there yet has no size
      const pictures = content.shadowRoot?.querySelectorAll('img') ?? []
      await Promise.allSettled([...pictures].map(picture => picture.decode()))
      return domToCanvas(page, {
        scale: Math.max(1, globalThis.devicePixelRatio || 1),
        font: false,
        ...(borderRadius > 0 && { backgroundColor: 'transparent' }),
      })
    })
  } finally {
    sharedLoadingManager.itemEnd(item)
    shelf.remove()
  }
}

/** The markup's own plain backgrounds, which would hide the panel's opacity. */
function fadeBackgrounds({ shadowRoot }: HTMLElement, opacity: number) {
  for (const element of shadowRoot?.querySelectorAll<HTMLElement>('[style]') ?? []) {
    const { backgroundColor } = element.style
    if (backgroundColor && !IMAGE_BACKGROUND.test(element.style.cssText))
      element.style.backgroundColor = String(withOpacity(backgroundColor, opacity))
  }
}
