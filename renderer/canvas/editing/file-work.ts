import { shallowReactive } from 'vue'
import { failure } from '#contracts/errors'
import { msg, type Message } from '#contracts/i18n/message'
import { pause } from '#contracts/pause'
import { translateUi, userErrorText } from '#renderer/i18n'
import { isCancellation, showErrorToast, showNodeErrorNotice } from '#renderer/kit'
import { onPageSave } from '#renderer/page'
import { sayWhileWaiting } from './say-while-waiting.ts'

/** Work on files that only this page does: an upload, an archive, a move of many. */
export type FileWork = {
  /** What is being done; a text for `translateUi`. */
  title: string
  total: number
  /** So many files are through. One that is on its way counts for its share. */
  done: number
  signal: AbortSignal
  stop: () => void
  /** Settles with it. */
  end?: Promise<unknown>
}

type Named = { name: string }
/** What could not be done, with the reason. */
export type LeftFiles<File extends Named = Named> = Map<File, string>

/** Nobody has to wait for more than the last few files. After that they decide. */
const PATIENCE_MS = 3000
/** So many names are read. */
const MOST_NAMES = 6

const running = shallowReactive(new Set<FileWork>())
let release = () => {}

/** What runs now, whichever canvas it was begun on. */
export const currentFileWork = () => [...running]
/** How many files it has brought so far, or changed. */
export const filesDone = () => currentFileWork().reduce((sum, { done }) => sum + Math.floor(done), 0)

/** Nobody leaves the project, reloads or quits without knowing, as long as it runs. */
export function runFileWork<Result>(title: string, total: number, run: (work: FileWork) => Promise<Result>) {
  const life = new AbortController()
  const work: FileWork = shallowReactive({
    ...{ title, total, done: 0 },
    signal: life.signal,
    stop: () => life.abort(),
  })
  if (!running.size) release = onPageSave(refuseToLeave)
  running.add(work)
  const end = run(work).finally(() => {
    running.delete(work)
    if (!running.size) release()
  })
  work.end = end
  return end
}

/** Does one file after another. What fails is left, and the others go on. */
export async function workOnFiles<File extends Named>(
  title: string,
  files: readonly File[],
  change: (file: File, work: FileWork) => Promise<unknown>,
) {
  const left: LeftFiles<File> = new Map()
  await runFileWork(title, files.length, async work => {
    for (const [index, file] of files.entries()) {
      work.signal.throwIfAborted()
      await change(file, work).catch(error => leave(left, file, error, work))
      work.done = index + 1
    }
  })
  return left
}

/** Notes why a file is left; fails when that is because the work has been stopped. */
export function leave<File extends Named>(
  left: LeftFiles<File>,
  file: File,
  error: unknown,
  { signal }: FileWork,
) {
  if (signal.aborted || isCancellation(error)) throw error
  left.set(file, userErrorText(error) || translateUi('素材操作失败'))
}

/** Names what was left, once for each reason, until the user has read it. */
export function tellLeft(left: LeftFiles, say: (names: string, reason: string) => Message) {
  for (const [reason, files] of Map.groupBy(left, ([, reason]) => reason)) {
    const names = files.map(([{ name }]) => name)
    const more = names.length > MOST_NAMES ? `… (+${names.length - MOST_NAMES})` : ''
    showNodeErrorNotice(failure(say(names.slice(0, MOST_NAMES).join(', ') + more, reason)), '')
  }
}

/** Before the user leaves. Fails when it would take longer. */
export async function fileWorkDone() {
  if (!running.size) return
  async function giveUp() {
    await pause(PATIENCE_MS)
    const left = currentFileWork().reduce((sum, { total, done }) => sum + total - Math.floor(done), 0)
    if (left) throw failure(msg`还有 ${left} 个文件没有传完`, 409, { isUnfinished: true })
  }
  await sayWhileWaiting('正在等待文件传完…', () =>
    Promise.race([Promise.allSettled(currentFileWork().map(({ end }) => end)), giveUp()]),
  )
}

async function refuseToLeave() {
  try {
    await fileWorkDone()
  } catch (error) {
    showErrorToast(error, '')
    throw error
  }
}

/** The user leaves all the same. */
export function stopFileWork() {
  release()
  for (const work of currentFileWork()) work.stop()
  running.clear()
}
