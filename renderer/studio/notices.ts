import { reactive } from 'vue'
import { messageOf } from '#contracts/errors'
import { isRecord } from '#contracts/json'

export type Notices = ReturnType<typeof createNotices>

/** The one line in which the studio tells of what went wrong or is done. */
export function createNotices() {
  return reactive({
    text: '',
    isError: false,
    /** Work that the page has left behind ends in silence. */
    showError(error: unknown) {
      if (isRecord(error) && error.scopeChanged) return
      this.isError = true
      this.text = messageOf(error)
    },
    /** Goes by itself. Takes a text in the reader's language. */
    showDone(text: string) {
      this.isError = false
      this.text = text
    },
    clear() {
      this.text = ''
    },
  })
}
