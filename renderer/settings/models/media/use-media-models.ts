/*
 * Keeps the official provider's media models up to date by reading them at once, every 30 seconds,
 * and when the window gets focus or the page's visibility changes. One read runs at a time and is
 * known by the object in running; a scope reset or disposal clears that, so the read's late result
 * is dropped.
 */
import { useEventListener, useIntervalFn } from '@vueuse/core'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { statusOf } from '#contracts/errors'
import { sameJson } from '#contracts/json'
import type { MediaModel } from '#contracts/models/media-models'
import { OFFICIAL_PROVIDER_ID } from '#contracts/models/text-models'
import { loadMediaModels } from '#renderer/models'
import { tellPage } from '#renderer/page'
import { onWorkspaceScopeReset, workInScope } from '#renderer/scope'

/** The service's models for images and videos, kept fresh while they are looked at. */
export function useMediaModels() {
  const models = shallowRef<MediaModel[]>([])
  const failed = ref(false)
  const signedOut = ref(false)
  const loading = ref(true)
  /** The read that counts; one that was left behind finds another in its place. */
  let running: object | undefined

  async function refreshMediaModels() {
    if (running || document.visibilityState === 'hidden') return
    const own = (running = {})
    let needsSignIn = false
    // A failure leaves all undefined; status 401 asks for a sign-in, and other errors set failed.
    const all = await workInScope()
      .step(loadMediaModels(true))
      .catch(error => void (needsSignIn = statusOf(error) === 401))
    if (running !== own) return
    running = undefined
    // After a failed read this is empty, so the old models disappear too.
    const kept = all?.filter(({ providerId }) => providerId === OFFICIAL_PROVIDER_ID) ?? []
    // Compared before the list is replaced; the page hears only of successful reads that changed
    // something.
    const changed = !sameJson(kept, models.value)
    models.value = kept
    signedOut.value = needsSignIn
    failed.value = !all && !needsSignIn
    loading.value = false
    if (all && changed) tellPage('quor-media-models')
  }

  const stopHearing = onWorkspaceScopeReset(() => {
    running = undefined
    models.value = []
    failed.value = false
    loading.value = true
    queueMicrotask(refreshMediaModels) // once all others have forgotten the old scope too
  })
  onScopeDispose(() => {
    running = undefined
    stopHearing()
  })
  useEventListener(window, 'focus', refreshMediaModels)
  useEventListener(document, 'visibilitychange', refreshMediaModels)
  useIntervalFn(refreshMediaModels, 30_000, { immediateCallback: true })

  return { models, failed, signedOut, loading }
}
