/** Where the session's text is kept, encrypted. */
export type CredentialFile = {
  exists(): boolean
  restore(): Promise<{ result: string; shouldReEncrypt: boolean } | null>
  encrypt(text: string): Promise<Uint8Array>
  commit(bytes: Uint8Array): void
  committed(): void
  discard(): void
  clear(): void
}

export type WriteOutcome = 'saved' | 'superseded' | 'stopped'

/** What is signed in at the moment of the call; `text` is the record to store. */
export type SessionSnapshot = { revision: number; cookie: string; text: string }

/**
 * Writes the session one call after another. A plain write gives way to any later call; a required one is made
 * unless the account changed. A sign-out clears the disk at once, so no write queued earlier can undo it.
 */
export function createSessionWriter(file: CredentialFile, now: () => SessionSnapshot) {
  let calls = 0
  let lastSaved = ''
  let stopped = false
  let queue: Promise<WriteOutcome> = Promise.resolve('saved')

  function persist({ required = false } = {}): Promise<WriteOutcome> {
    if (stopped) return Promise.resolve('stopped')
    const call = ++calls
    const { revision, cookie, text } = now()
    const current = () => {
      const { revision: latest, cookie: present } = now()
      return latest === revision && present === cookie && (required || call === calls)
    }
    const clearing = cookie ? null : clear()

    async function write(): Promise<WriteOutcome> {
      if (!current()) return 'superseded'
      try {
        if (!cookie) {
          if (clearing) throw clearing.error
          return 'saved'
        }
        if (text === lastSaved && file.exists()) return 'saved'
        const bytes = await file.encrypt(text)
        if (!current()) return 'superseded'
        file.commit(bytes)
        file.committed()
        lastSaved = text
        return 'saved'
      } catch (cause) {
        if (!current()) return 'superseded'
        discard()
        console.warn('[cloud-session] CREDENTIAL_PERSIST_FAILED')
        throw Object.assign(
          new Error('登录状态未能保存到此设备，请检查可用空间和凭据保护后重试', { cause }),
          {
            code: 'CREDENTIAL_PERSIST_FAILED',
          },
        )
      }
    }

    queue = queue.then(write, write)
    // callers that don't wait for the write have the line above in the log
    queue.catch(() => {})
    return queue
  }

  function clear() {
    lastSaved = ''
    try {
      file.clear()
      return null
    } catch (error) {
      return { error }
    }
  }

  function discard() {
    try {
      file.discard()
    } catch {
      // the write has failed already; a leftover temporary file is overwritten by the next one
    }
  }

  return {
    persist,
    /** The stored text is known; an empty text makes the next write happen in any case. */
    remember(text: string) {
      lastSaved = text
    },
    stop() {
      stopped = true
      return queue
    },
  }
}
