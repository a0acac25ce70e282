import { parentPort, Worker, workerData } from 'node:worker_threads'
import { failure, StatusError } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'

export type WorkerRun<Progress> = {
  signal?: AbortSignal
  onProgress?(value: Progress): void
  /** The failure for a thread that ends without an answer. */
  unanswered(): Error
}

type WorkerMessage =
  { type: 'progress' | 'result'; value: unknown } | { type: 'error'; message: string; status?: number }

/**
 * Does one piece of work in a thread of its own, whose module calls `answerAsWorker`. `module` is its address by
 * `import.meta.resolve('#…')`, which is right for the sources and for a package. However the work ends, the thread
 * has stopped when the answer comes.
 */
export async function runWorker<Result, Progress = never>(
  module: string,
  input: unknown,
  { signal, onProgress, unanswered }: WorkerRun<Progress>,
): Promise<Result> {
  signal?.throwIfAborted()
  // a thread runs a file, and refuses to start with the flag for code that is given as text
  const typed = process.execArgv.some(flag => flag.startsWith('--input-type'))
  const execArgv = typed ? process.execArgv.filter(flag => !flag.startsWith('--input-type')) : undefined
  const worker = new Worker(new URL(module), { workerData: input, execArgv })
  const { promise, resolve, reject } = Promise.withResolvers<Result>()
  worker.on('message', (message: WorkerMessage) => {
    if (message.type === 'error') reject(failure(message.message, message.status ?? 500))
    else if (message.type === 'result') resolve(message.value as Result)
    else onProgress?.(message.value as Progress)
  })
  worker.on('error', reject).on('exit', () => reject(unanswered()))
  try {
    return await untilAborted(promise, signal)
  } finally {
    await worker.terminate()
  }
}

/** The thread's side of `runWorker`. `fallback` words a failure that has no message. */
export function answerAsWorker<Input, Progress>(
  work: (input: Input, report: (value: Progress) => void) => unknown,
  fallback: string,
) {
  const post = (message: WorkerMessage) => parentPort?.postMessage(message)
  try {
    post({ type: 'result', value: work(workerData as Input, value => post({ type: 'progress', value })) })
  } catch (error) {
    const status = error instanceof StatusError ? error.status : undefined
    post({ type: 'error', message: (error as Error).message || fallback, status })
  }
}
