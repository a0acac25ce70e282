/*
 * Turns one event entry into script text with a note of where it came from. The entry may hold the
 * code itself or an address; a lib address is looked up in the asset registry, and another address
 * is fetched. A failed fetch is logged and ends in null, so a caller tells a missing script from a
 * found one by that null alone.
 */
import { isRecord } from '#contracts/json'
import { libTokenOf } from '#renderer/scene-engine/complete/assets/asset-library'
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { trimmed } from '#renderer/scene-engine/basics/values'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'

export type ScriptSource = { kind: 'inline' | 'lib' | 'scriptUrl'; source: string; scriptUrl?: string }
type SourceContext = { halvixId?: string; eventName?: string; runtimeScope?: Scope }

/** A text that begins with a comment ("//" or "/*") is a script, not an address. */
const REFERENCE = /^(lib:\/\/|https?:\/\/|blob:|data:|pack:\/\/|\.\/|\/(?![/*]))/i

/** The text that an event's entry names, fetched where it must be; null where there is none. */
export async function resolveEventScriptSource(
  entry: unknown,
  context: SourceContext = {},
): Promise<ScriptSource | null> {
  if (!isRecord(entry)) return null
  const { halvixId, eventName } = context
  const { script } = entry
  // A filled scriptUrl wins over script and skips the REFERENCE test. So "scripts/a.js" is treated
  // as an address here, while the same text in script would count as inline code.
  if (trimmed(entry.scriptUrl)) {
    sceneLogger.warn(
      '[eventMechanism] events.scriptUrl is deprecated; use script with lib:// or http(s) URL',
      { halvixId, eventName },
    )
    return resolveReference(trimmed(entry.scriptUrl), context)
  }
  if (typeof script !== 'string' || !script.trim()) return null
  // The test needs the trimmed text because the pattern is anchored at the start, but inline code
  // keeps its own whitespace. "/js/a.js" goes to resolveReference, "// note" stays inline.
  return REFERENCE.test(script.trim())
    ? resolveReference(script.trim(), context)
    : { kind: 'inline', source: script }
}

async function resolveReference(
  scriptUrl: string,
  { halvixId, runtimeScope }: SourceContext,
): Promise<ScriptSource | null> {
  const token = libTokenOf(scriptUrl)
  if (token === undefined) {
    const source = await fetchText(scriptUrl)
    return source === null ? null : { kind: 'scriptUrl', source, scriptUrl }
  }
  const entry = completeContext(runtimeScope).assetRegistry.resolveLibTokenToEventScript(token)
  if (!entry) return null
  if (!entry.source && !entry.url) {
    sceneLogger.warn('[eventMechanism] eventScript lib entry has no source/url', { token, halvixId })
    return null
  }
  // Text held by the entry wins, and an empty one falls through to the url. Only null means
  // failure, so a fetched empty file still gives a result with an empty source.
  const source = entry.source || (await fetchText(entry.url))
  return source === null ? null : { kind: 'lib', source, scriptUrl }
}

async function fetchText(written: unknown) {
  const url = normalizeAssetUrl(written)
  try {
    const reply = await fetch(url)
    // The await keeps a failure while reading the body inside the try; a bare return would let it
    // reject past the catch.
    if (reply.ok) return await reply.text()
    const { status } = reply
    sceneLogger.warn('[eventMechanism] resolveEventScriptSource fetch failed', { url, status })
  } catch (error) {
    sceneLogger.warn('[eventMechanism] resolveEventScriptSource fetch error', { url, error })
  }
  return null
}
