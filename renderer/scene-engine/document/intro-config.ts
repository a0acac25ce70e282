/*
 * Turns the written `intro` section into a complete config with its defaults filled in, or into
 * null if there is nothing to show. Slides are checked one by one, and a bad one is dropped with a
 * warning without spoiling the others. The remaining helpers answer questions about a config and
 * find the element to show it in.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import {
  isFilledList,
  isFiniteNumber,
  recordOf,
  recordsOf,
  trimmed,
} from '#renderer/scene-engine/basics/values'

export type IntroSlide = { durationMs: number } & (
  { type: 'image'; url: string } | { type: 'text'; content: string; textStyle?: JsonRecord }
)

/** Slides shown over the canvas once the scene has loaded. */
export type IntroConfig = {
  /**
   * There is no disabled config: an intro that is off is null.
   */
  enabled: true
  backgroundColor?: string
  postLoad: {
    slides: IntroSlide[]
    fadeInMs: number
    fadeOutMs: number
    skipOnClick: boolean
    excludeFromLoadWait: boolean
    blockInteraction: boolean
  }
}

export function normalizeIntroConfig(intro: unknown): IntroConfig | null {
  // Leaving out `enabled` doesn't switch the intro off; with valid slides it counts as on.
  if (!isRecord(intro) || intro.enabled === false) return null
  const postLoad = recordOf(intro.postLoad)
  const slides = recordsOf(postLoad.slides).flatMap(slide => normalizeSlide(slide) ?? [])
  if (slides.length === 0) {
    // Warns when slides were evidently expected. An intro with nothing but a background colour
    // becomes null in silence.
    if (intro.enabled === true || intro.postLoad)
      warn('intro enabled but postLoad has no valid slides; intro disabled')
    return null
  }
  const backgroundColor = trimmed(intro.backgroundColor)
  // Also sets the default for blocking: an intro that loading doesn't wait for leaves the scene
  // usable unless `blockInteraction` says otherwise. A null there counts as not given.
  const excludeFromLoadWait = postLoad.excludeFromLoadWait === true
  return {
    enabled: true,
    ...(backgroundColor && { backgroundColor }),
    postLoad: {
      slides,
      fadeInMs: duration(postLoad.fadeInMs) ?? 300,
      fadeOutMs: duration(postLoad.fadeOutMs) ?? 600,
      skipOnClick: postLoad.skipOnClick !== false,
      excludeFromLoadWait,
      blockInteraction: (postLoad.blockInteraction ?? !excludeFromLoadWait) !== false,
    },
  }
}

/**
 * Also takes raw input, so it checks that slides exist but not that they are valid.
 */
export const isIntroEnabled = (intro: unknown): intro is IntroConfig =>
  isRecord(intro) && intro.enabled === true && isFilledList(recordOf(intro.postLoad).slides)

export const introExcludedFromLoadWait = (intro: unknown) =>
  isIntroEnabled(intro) && intro.postLoad.excludeFromLoadWait

export function warnIntroNeedsAsync(intro: unknown, loader = 'createJsonSceneSimple') {
  if (isIntroEnabled(intro))
    sceneLogger.warn(`[Halvix] ${loader}: sceneConfig.intro requires createJsonScene (async); intro skipped`)
}

export const resolveIntroRoot = ({
  introRoot,
  canvas,
}: {
  introRoot?: Element
  canvas?: HTMLCanvasElement
}) => introRoot ?? canvas?.parentElement ?? null

/**
 * Returns undefined for a slide that can't be shown, which the caller's `flatMap` drops.
 */
function normalizeSlide({ type, url, content, textStyle, ...slide }: JsonRecord): IntroSlide | undefined {
  if (type !== 'image' && type !== 'text') return warn('slide skipped: type must be image or text')
  if (type === 'image' && !trimmed(url)) return warn('image slide skipped: url required')
  // Just null, undefined and '' count as missing, so the number 0 is kept and shown as "0".
  if (type === 'text' && (content ?? '') === '') return warn('text slide skipped: content required')
  const durationMs = duration(slide.durationMs)
  // Zero passes `duration`, as a fade may take no time, but a slide must last, so it is refused
  // here.
  if (!durationMs) return warn(`${type} slide skipped: durationMs must be > 0 for postLoad`)
  if (type === 'image') return { type, durationMs, url: trimmed(url) }
  return {
    type,
    durationMs,
    content: String(content),
    ...(isRecord(textStyle) && { textStyle: { ...textStyle } }),
  }
}

function duration(value: unknown) {
  // Negative and non-numeric values give undefined, so that the caller's `??` puts in the default
  // while a written 0 stays.
  return isFiniteNumber(value) && value >= 0 ? value : undefined
}

/**
 * Returns undefined so that a caller can warn and give up in one statement.
 */
function warn(problem: string): undefined {
  sceneLogger.warn(`[sceneIntro] ${problem}`)
}
