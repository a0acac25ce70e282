/*
 * Plays a scene's intro slides on an overlay laid over a root element. showSceneIntro decides
 * whether there is anything to show, and whether the caller gets the promise of the run or the run
 * goes on detached. The run fades the overlay in, shows the slides one after another and fades out
 * again. A click or the abort signal settles one shared promise, which each slide's waiting time
 * races against, and the overlay is removed however the run ends.
 */
import { pause } from '#contracts/pause'
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { numeric, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import {
  introExcludedFromLoadWait,
  isIntroEnabled,
  resolveIntroRoot,
  type IntroConfig,
  type IntroSlide,
} from '#renderer/scene-engine/document/intro-config'
import type { NormalizedScene } from '#renderer/scene-engine/document/scene-document'

type IntroOptions = { introRoot?: Element; canvas?: HTMLCanvasElement }

const TEXT_COLOR = '#e8eaed'
/**
 * Stopped at the overlay when it blocks interaction, so they do not bubble on to the root or the
 * document.
 */
const POINTER_EVENTS = ['pointerdown', 'pointerup', 'click', 'dblclick']
/**
 * Any other value in a slide's text style falls back to center.
 */
const ALIGNMENTS = ['left', 'center', 'right', 'start', 'end', 'justify']

/** Covers the canvas with a scene's slides. Settles when they have ended, or at once where nobody waits for them. */
export async function showSceneIntro(
  { sceneConfig }: Pick<NormalizedScene, 'sceneConfig'>,
  options: IntroOptions,
  gone = new AbortController().signal,
) {
  const { intro } = sceneConfig
  // Without a document, as outside a browser, there is nothing to draw on.
  if (!isIntroEnabled(intro) || !globalThis.document) return
  const root = resolveIntroRoot(options)
  if (!(root instanceof HTMLElement))
    return sceneLogger.warn('[sceneIntro] postLoad intro skipped: no canvas parent or options.introRoot')
  // The run starts either way; the setting only decides who hears of its end. Returned, a failure
  // reaches the caller; detached, it is logged.
  const run = playSlides(intro, root, gone)
  if (!introExcludedFromLoadWait(intro)) return run
  run.catch(error => sceneLogger.warn('[sceneIntro] detached intro failed:', (error as Error).message))
}

async function playSlides(intro: IntroConfig, root: HTMLElement, gone: AbortSignal) {
  const { slides, fadeInMs, fadeOutMs, skipOnClick, blockInteraction } = intro.postLoad
  // or the overlay would cover whatever is positioned further out
  if (getComputedStyle(root).position === 'static') root.style.position = 'relative'
  const { overlay, column } = createOverlay(intro)
  // Never rejects, and stays pending when nobody skips and the signal stays quiet.
  const skipped = new Promise<void>(skip => {
    // the scene that it introduces may be disposed under it
    gone.addEventListener('abort', () => {
      overlay.remove()
      skip()
    })
    if (!skipOnClick) return
    // An overlay that lets interaction through takes no pointer events, so only the column can be
    // clicked then.
    const area = blockInteraction ? overlay : column
    area.addEventListener('click', event => {
      event.stopPropagation() // the scene listens on the whole document
      skip()
    })
    // The column would otherwise inherit pointer-events none from the overlay.
    Object.assign(column.style, { pointerEvents: 'auto', cursor: 'pointer' })
  })
  // A promise cannot be asked whether it has settled, so the loop reads this flag.
  let isSkipped = false
  void skipped.then(() => (isSkipped = true))
  root.append(overlay)
  try {
    // A skip does not shorten this fade: with 300 ms and a click at 100 ms, the remaining 200 ms
    // pass, then no slide is shown.
    await fade(overlay, 1, fadeInMs)
    for (const slide of slides) {
      if (isSkipped) break
      column.replaceChildren()
      try {
        column.append(await createSlide(slide))
      } catch (error) {
        // A picture that fails costs only its own slide, without its waiting time.
        sceneLogger.warn('[sceneIntro] slide skipped:', (error as Error).message)
        continue
      }
      // If the skip came while a picture was loading, the promise has already settled and the race
      // ends at once.
      await Promise.race([pause(slide.durationMs), skipped])
    }
    // After an abort the overlay is already gone, and a fade would only delay the end.
    if (!gone.aborted) await fade(overlay, 0, fadeOutMs)
  } finally {
    overlay.remove()
  }
}

function createOverlay({ backgroundColor, postLoad: { skipOnClick, blockInteraction } }: IntroConfig) {
  const overlay = document.createElement('div')
  overlay.className = 'halvix-scene-intro-overlay'
  overlay.role = 'dialog'
  overlay.ariaLive = 'polite'
  overlay.ariaLabel = 'Scene introduction'
  Object.assign(overlay.style, {
    ...{ position: 'absolute', inset: '0', zIndex: '30', boxSizing: 'border-box', padding: '24px' },
    ...{ display: 'flex', flexDirection: 'column', alignItems: 'center', justifyContent: 'center' },
    ...{ background: backgroundColor ?? 'rgba(16, 24, 32, 0.96)', color: TEXT_COLOR, opacity: '0' },
    pointerEvents: blockInteraction ? 'auto' : 'none',
    cursor: blockInteraction && skipOnClick ? 'pointer' : 'default',
    userSelect: 'none',
  })
  // The skip listener sits on this same element and still runs, because stopPropagation does not
  // hold back other listeners of one element.
  if (blockInteraction)
    for (const type of POINTER_EVENTS) overlay.addEventListener(type, event => event.stopPropagation())
  const column = document.createElement('div')
  Object.assign(column.style, {
    ...{ display: 'flex', flexDirection: 'column', alignItems: 'center', justifyContent: 'center' },
    gap: '12px',
  })
  overlay.append(column)
  return { overlay, column }
}

async function createSlide(slide: IntroSlide) {
  if (slide.type === 'image') {
    const image = new Image()
    image.src = normalizeAssetUrl(slide.url)
    image.alt = ''
    Object.assign(image.style, {
      maxWidth: 'min(420px, 80vw)',
      maxHeight: 'min(240px, 40vh)',
      objectFit: 'contain',
    })
    // Waits for the decoded picture, so that the slide's duration starts with something to see.
    await image.decode().catch(() => {
      throw new Error(`failed to load intro image: ${slide.url}`)
    })
    return image
  }
  const { fontSizePx, color, fontFamily, align } = recordOf(slide.textStyle)
  const text = document.createElement('div')
  // Set as text, so markup in the content is shown literally.
  text.textContent = slide.content
  Object.assign(text.style, {
    ...{ lineHeight: '1.45', maxWidth: 'min(640px, 88vw)', whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' },
    fontSize: `${numeric(fontSizePx) ?? 22}px`,
    color: trimmed(color) || TEXT_COLOR,
    fontFamily: trimmed(fontFamily) || 'Arial, "Microsoft YaHei", sans-serif',
    textAlign: ALIGNMENTS.find(name => name === align) ?? 'center',
  })
  return text
}

async function fade(overlay: HTMLElement, opacity: 0 | 1, milliseconds: number) {
  overlay.style.transition = milliseconds > 0 ? `opacity ${milliseconds}ms ease` : 'none'
  void overlay.offsetWidth // without a layout between, there is nothing to fade from
  overlay.style.opacity = String(opacity)
  // Waits by the clock and not for transitionend, which would not come for an overlay removed
  // midway.
  if (milliseconds > 0) await pause(milliseconds)
}
