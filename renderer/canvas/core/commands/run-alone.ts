import type { OpenCanvas } from './canvas-command.ts'

/** One change to many nodes at a time: while another is under way, this one isn't made and gives nothing. */
export async function runAlone<T>(
  { settings }: Pick<OpenCanvas, 'settings'>,
  id: string,
  work: () => T,
): Promise<Awaited<T> | undefined> {
  if (settings.busyWith) return
  settings.busyWith = id
  try {
    return await work()
  } finally {
    settings.busyWith = undefined
  }
}
