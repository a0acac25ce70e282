import { numeric } from '#renderer/scene-engine/basics/values'

export type TimerScheduler = ReturnType<typeof createTimerScheduler>

/** The waits of one script. A cancelled wait never ends, so the script that waits on it stops there. */
export function createTimerScheduler() {
  const timers = new Set<ReturnType<typeof setTimeout>>()
  return {
    wait: (milliseconds: unknown) =>
      new Promise<void>(resolve => {
        const timer = setTimeout(
          () => {
            timers.delete(timer)
            resolve()
          },
          Math.max(0, numeric(milliseconds) ?? 0),
        )
        timers.add(timer)
      }),
    clearAll() {
      timers.forEach(clearTimeout)
      timers.clear()
    },
  }
}
