import type { DirectorToolTrace } from '#director-document/schema/activity'
import type { DirectorToolEvent } from '#renderer/director/assistant/turn/turn-types'
import type { NodeTextEvent } from '#renderer/generation'
import { completeToolStep, describeToolStep } from './tool-steps.ts'

type StreamEvent = Extract<NodeTextEvent, { type: 'toolStart' | 'toolEnd' }>

/** Makes one step of each call, although both the model's stream and the turn tell of it, under different ids. */
export function createStepRecorder(
  base: Pick<DirectorToolEvent, 'scene' | 'anchors' | 'selectedAnchorId'>,
  selectedObjectIds: string[],
  onChange: (traces: DirectorToolTrace[]) => void,
) {
  const traces = new Map<string, DirectorToolTrace>()
  /** Calls that the stream has announced and the turn hasn't begun: the tool's name by the stream's id. */
  const announced = new Map<string, string>()
  /** The step's id by the turn's. */
  const claimed = new Map<string, string>()

  function record(event: DirectorToolEvent) {
    const known = traces.get(event.id)
    const described = () => ({
      ...describeToolStep(event, selectedObjectIds),
      startedAt: known?.startedAt ?? event.startedAt,
    })
    traces.set(event.id, event.type === 'start' ? described() : completeToolStep(known ?? described(), event))
    onChange([...traces.values()])
  }

  return {
    fromTurn(event: DirectorToolEvent) {
      if (event.type === 'start') {
        const [id = event.id] = [...announced].find(([, name]) => name === event.name) ?? []
        announced.delete(id)
        claimed.set(event.id, id)
      }
      record({ ...event, id: claimed.get(event.id) ?? event.id })
    },

    fromStream(event: StreamEvent) {
      const { id, name } = event
      const startedAt = traces.get(id)?.startedAt ?? Date.now()
      if (event.type === 'toolStart') {
        announced.set(id, name)
        return record({ ...base, type: 'start', id, name, args: event.args ?? {}, startedAt })
      }
      announced.delete(id)
      if ([...claimed.values()].includes(id)) return
      const { result = '', isError } = event
      record({
        ...base,
        type: 'end',
        id,
        name,
        args: {},
        startedAt,
        durationMs: Math.max(0, Date.now() - startedAt),
        result,
        ...(isError && { error: result }),
      })
    },
  }
}
