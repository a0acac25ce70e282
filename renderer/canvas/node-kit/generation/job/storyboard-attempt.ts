import type { StoryboardAttempt } from '#creative-core/storyboard/storyboard-bindings'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { numberedMedia, outputMedia } from '#renderer/canvas/core/ports/media-sources'
import { problemOf, type GenerationOutcome, type Job } from './job.ts'
import type { JobStatus } from './use-generation-run.ts'

/** In the body of a generating node: while a storyboard is bound to it, its data says how the generation stands. */
export function useStoryboardAttempt(node: GraphNode, kind: 'image' | 'video') {
  const { data } = node
  const graph = useCanvasGraph()
  const attempt = () => data.storyboardAttempt as StoryboardAttempt | undefined
  // the page that wrote this has gone, and no job is left of its run; its result may have come meanwhile
  const left = data.taskRequestId ? undefined : attempt()
  if (left?.status === 'running' || left?.status === 'pending') {
    const url = outputMedia(node, kind)?.url
    if (url && url !== left.baseline) left.status = 'succeeded'
    else delete data.storyboardAttempt
  }

  return {
    onChange(job: Job) {
      const { outcome: status, phase, seen } = job
      if (seen) return
      if (!data.storyboardBinding) return void delete data.storyboardAttempt
      const before = attempt()
      if (status === 'running' && before?.status === status) return void (before.phase = phase)
      const fresh = {
        id: crypto.randomUUID() as string,
        baseline: outputMedia(node, kind)?.url,
        prompt: String(data.prompt ?? ''),
        sent: JSON.stringify(numberedMedia(graph, node)),
      }
      // what is fetched was ordered before, whatever the node shows by now
      const isFetched = before?.status === 'pending' && !job.free
      const { id, baseline, prompt, sent } = ((status !== 'running' || isFetched) && before) || fresh
      const error = problemOf(job)?.text
      data.storyboardAttempt = { id, baseline, prompt, sent, status, error } satisfies StoryboardAttempt
    },
    /** For agents, while nothing has run since the node was drawn. */
    idleStatus(): (JobStatus & { status: GenerationOutcome; error?: string }) | undefined {
      const { status, phase, error } = attempt() ?? {}
      const requestId = data.taskRequestId as string | undefined
      if (status && requestId) return { status: 'pending', phase, message: error, requestId }
      if (status === 'failed') return { status, error, message: error }
      return status === 'succeeded' ? { status } : undefined
    },
  }
}
