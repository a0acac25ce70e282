/*
 * Reduces the library's tool counts to the names offered as filters for one medium. Each entry is
 * cleaned, screened by count and by name patterns, then grouped under a key that ignores case and
 * punctuation.
 */
import type { LibraryCatalog } from '#contracts/api/library'
import type { FeedMedia } from './feed-records.ts'

/**
 * Only "claude" is tied to the start; the others match anywhere, so "Qwen Image" is left out too.
 */
const TEXT_MODELS = /^claude|deepseek|qwen|llama|mistral|kimi|glm/i
const VIDEO_TOOLS = /seedance|kling|veo|sora|runway|hailuo|wan\b|pika|luma|vidu|pixverse|pollo|yapper/i
const IMAGE_TOOLS =
  /gpt[ -]?image|nano ?banana|midjourney|flux|seedream|stable ?diffusion|dall-?e|leonardo|imagineart|freepik/i
const MAKE_BOTH = /grok|higgsfield|openart|minimax/i

/**
 * A name that no pattern knows is offered for both media.
 */
const isOtherMedium = (name: string, media: FeedMedia) =>
  media === 'image' ? VIDEO_TOOLS.test(name) && !MAKE_BOTH.test(name) : IMAGE_TOOLS.test(name)

/** The models worth a filter, the most used first. People spell one model in many ways; the commonest stands for all. */
export function offeredTools(tools: LibraryCatalog['tools'], media: FeedMedia) {
  const best = new Map<string, { tool: string; count: number }>()
  for (const entry of tools) {
    const name = String(entry.tool ?? '')
      .replace(/\s+/g, ' ')
      .trim()
    if (!name || entry.count < 3 || name.includes(' / ')) continue
    if (TEXT_MODELS.test(name) || isOtherMedium(name, media)) continue
    const key = name.toLowerCase().replace(/[\s._-]/g, '')
    // On a tie the earlier entry stays. The entry is stored with its original spelling, not the
    // cleaned `name`.
    if (entry.count > (best.get(key)?.count ?? 0)) best.set(key, entry)
  }
  return [...best.values()].sort((one, other) => other.count - one.count).map(({ tool }) => tool)
}
