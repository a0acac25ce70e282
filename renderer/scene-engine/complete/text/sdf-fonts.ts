// The SDF renderer asks a public host for what a font lacks, and never answers when that fails. So it only gets
// fonts that are already here, and only texts that they cover.
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { sharedLoadingManager } from '#renderer/scene-engine/complete/assets/loading-status'
import { recordOf } from '#renderer/scene-engine/basics/values'
import defaultFontUrl from '@fontsource/noto-sans-sc/files/noto-sans-sc-chinese-simplified-400-normal.woff?url'
import { create } from 'fontkit'

type LabelFont = { address: string; covers(character: string): boolean }

const fonts = new Map<string, Promise<LabelFont>>()

/** The record's own font, else the scene's, else the built-in one. */
export const fontUrlOf = (record: unknown, sceneConfig: unknown) =>
  normalizeAssetUrl(recordOf(record).fontUrl) ||
  normalizeAssetUrl(recordOf(recordOf(sceneConfig).textFont).fontUrl) ||
  defaultFontUrl

/** Each font is fetched once. One that failed is tried again by the next label. */
export function loadLabelFont(url: string) {
  const font = fonts.get(url) ?? fetchFont(url)
  fonts.set(url, font)
  font.catch(() => fonts.delete(url))
  return font
}

export function mustCover(font: LabelFont, text: string) {
  const missing = [...text].find(character => !/[\s\p{C}]/u.test(character) && !font.covers(character))
  if (missing) throw new Error(`the font has no character "${missing}"`)
}

async function fetchFont(url: string): Promise<LabelFont> {
  sharedLoadingManager.itemStart(url)
  try {
    const reply = await fetch(url)
    if (!reply.ok) throw new Error(`the font can't be fetched: HTTP ${reply.status} ${url}`)
    const bytes = new Uint8Array(await reply.arrayBuffer())
    const font = create(bytes)
    if (!('hasGlyphForCodePoint' in font)) throw new Error(`the file is a collection of fonts: ${url}`)
    return {
      address: URL.createObjectURL(new Blob([bytes])),
      covers: character => font.hasGlyphForCodePoint(character.codePointAt(0)!),
    }
  } catch (error) {
    sharedLoadingManager.itemError(url)
    throw error
  } finally {
    sharedLoadingManager.itemEnd(url)
  }
}
