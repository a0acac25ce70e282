import { shallowRef, type Component } from 'vue'

/** The renderer, once it is there. */
export const loadedMarkdown = shallowRef<Component>()

let loading: Promise<void> | undefined

/** Starts loading the renderer. After a failure texts stay plain, and the next call tries again. */
export function prefetchMessageMarkdown() {
  loading ??= load().catch(() => void (loading = undefined))
}

async function load() {
  const [{ default: component }, { preloadRenderers }] = await Promise.all([
    import('./message-markdown.vue'),
    import('./markdown-settings.ts'),
  ])
  await preloadRenderers()
  loadedMarkdown.value = component
}
