import { ref, shallowRef, watch } from 'vue'
import { addressOf } from '#contracts/api/address'
import { directorSharesApi } from '#director-document/contract/api'
import type { DirectorShare } from '#director-document/contract/shares'
import {
  DirectorDocumentError,
  parseDirectorDocument,
  type DirectorDocument,
} from '#director-document/schema/document'
import { currentMessageLanguage, t, translateUi } from '#renderer/i18n'
import { untilNextRun } from '#renderer/kit'

/** Reads a shared stage, and again in another language: the server words its refusals. */
export function useShare(token: string) {
  const shared = shallowRef<{ document: DirectorDocument; expiresAt: string }>()
  const error = ref('')
  const loading = ref(true)

  async function read(signal: AbortSignal) {
    const reply = await fetch(addressOf(directorSharesApi.read, { token }), { cache: 'no-store', signal })
    const body = (await reply.json().catch(() => ({}))) as Partial<DirectorShare> & { error?: string }
    signal.throwIfAborted()
    if (reply.ok)
      shared.value = { document: parseDirectorDocument(body.model), expiresAt: String(body.expiresAt) }
    else error.value = body.error || t('directorShare.invalid')
  }

  watch(
    currentMessageLanguage,
    async () => {
      const signal = untilNextRun()
      loading.value = true
      error.value = ''
      try {
        await read(signal)
      } catch (cause) {
        if (signal.aborted) return
        error.value =
          cause instanceof DirectorDocumentError
            ? translateUi(cause.message) || t('directorShare.incompatible')
            : t('directorShare.readFailed')
      }
      loading.value = false
    },
    { immediate: true },
  )

  return {
    shared,
    error,
    loading,
    resolveAsset: async (id: string) => addressOf(directorSharesApi.asset, { token, id }),
  }
}
