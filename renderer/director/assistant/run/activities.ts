import { copyJson } from '#director-document/records'
import {
  directorActivitySchema,
  isDirectorActivityActive,
  type DirectorActivity,
} from '#director-document/schema/activity'
import type { DirectorState } from '#renderer/director/model/director-state'
import { translateUi } from '#renderer/i18n'

export type Activities = ReturnType<typeof useActivities>

/** The step in which a run writes. */
export const SAVE_STEP = 'applyDirectorCandidate'
const KEPT = 20

/** The steps that were under way when a run ended. Nobody knows whether a write among them was made. */
export const interruptedSteps = ({ traces }: DirectorActivity, now?: number) =>
  traces.map(trace =>
    trace.status === 'running'
      ? {
          ...trace,
          status: 'interrupted' as const,
          outcomeUnknown: trace.name === SAVE_STEP,
          ...(now && { durationMs: Math.max(0, now - trace.startedAt) }),
        }
      : trace,
  )

/** A node's last runs. Records are replaced, so a row that hasn't changed isn't drawn again. */
export function useActivities({ data, tasks, isDisposed }: DirectorState) {
  const controllers = new Map<string, AbortController>()
  const find = (id?: string) => tasks.value.find(task => task.id === id)

  function keep(list: DirectorActivity[]) {
    if (isDisposed()) return
    tasks.value = list.slice(-KEPT)
    data.directorActivity = copyJson(tasks.value)
  }
  const update = (id: string, changes: Partial<DirectorActivity>) =>
    keep(tasks.value.map(task => (task.id === id ? { ...task, ...changes } : task)))

  tasks.value = (directorActivitySchema.array().safeParse(data.directorActivity).data ?? []).slice(-KEPT)
  for (const task of tasks.value.filter(isDirectorActivityActive))
    update(task.id, {
      state: 'interrupted',
      error: translateUi('上次操作未确认，请先检查当前场景'),
      traces: interruptedSteps(task),
    })

  return {
    find,
    update,
    /** The signal aborts when the user stops the run. */
    begin(activity: DirectorActivity) {
      const controller = new AbortController()
      controllers.clear() // one run at a time
      controllers.set(activity.id, controller)
      keep([...tasks.value, activity])
      return controller.signal
    },
    /** Whether it will stop; one that is writing won't. */
    stop(id: string) {
      if (find(id)?.state !== 'running') return false
      update(id, { state: 'stopping', status: translateUi('正在停止…') })
      controllers.get(id)?.abort(new DOMException(translateUi('已停止'), 'AbortError'))
      return true
    },
    dismiss: (id: string) =>
      keep(tasks.value.filter(task => task.id !== id || isDirectorActivityActive(task))),
  }
}
