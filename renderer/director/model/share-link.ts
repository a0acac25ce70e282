/*
 * Makes a share link for a node and keeps it, with a busy flag, in refs the interface can show.
 */
import { ref } from 'vue'
import { failure } from '#contracts/errors'
import { createDirectorShare } from '#renderer/director/document/director-client'
import { copyAndTell } from '#renderer/kit'
import type { DirectorState } from './director-state.ts'

/** A link that shows the stage as it is now, on this device. */
export function shareLink({ nodeId, store, report }: DirectorState) {
  const shareUrl = ref('')
  const sharing = ref(false)

  return {
    shareUrl,
    sharing,

    async share() {
      // A second call while one is running is ignored, so two requests can't race for shareUrl.
      if (sharing.value) return
      sharing.value = true
      shareUrl.value = ''
      try {
        // The request below carries nothing but the node's id, so pending changes have to be
        // flushed first.
        await store.flushModel()
        const token = (await createDirectorShare(nodeId))?.token
        if (!token) throw failure('分享链接生成失败')
        shareUrl.value = `${location.origin}/?directorShare=${encodeURIComponent(token)}`
      } catch (error) {
        report(error, '分享链接生成失败')
      }
      // Reached after a failure too, since the catch above doesn't throw again.
      sharing.value = false
    },

    copyShare: () => copyAndTell(shareUrl.value),
  }
}
