import { typicalSeconds } from './typical-timing.ts'

export type ProgressInput = {
  /** A generation's status, or the stage that its node is in. */
  phase: string
  realPercent?: number | null
  modelId: string
  kind: 'image' | 'video'
  durationSeconds?: number
  elapsedSeconds: number
}

export type ProgressView = { percent: number; estimated: boolean; showPercent: boolean }
export type ProgressTracker = ReturnType<typeof createProgressTracker>

/** What a waiting generation shows. `peak` is the most that the service has reported so far. */
export function describeGenerationProgress(input: ProgressInput & { peak?: number | null }): ProgressView {
  const reported = [input.peak, readPercent(input.realPercent)].filter(value => value != null)
  const real = reported.length ? Math.max(...reported) : undefined
  const view = (percent: number, estimated = false) => ({ percent, estimated, showPercent: true })
  switch (input.phase) {
    case 'submitting':
    case 'confirming':
    case 'queued':
      return view(0)
    case 'running':
      return real === undefined ? view(estimatedPercent(input), true) : view(Math.min(99, real))
    case 'saving':
      return view(Math.min(99, Math.max(95, real ?? 0)), true)
    case 'succeeded':
      return view(100)
    default:
      return { percent: 0, estimated: false, showPercent: false }
  }
}

/** Remembers the most that was reported, so that progress never runs backwards. */
export function createProgressTracker() {
  let peak: number | null = null
  return {
    reset: () => void (peak = null),
    peek: () => peak,
    view(input: ProgressInput) {
      const real = readPercent(input.realPercent)
      if (input.phase === 'running' && real !== null) peak = Math.max(peak ?? 0, real)
      return describeGenerationProgress({ ...input, peak })
    },
  }
}

const usualSeconds = { image: 60, video: 300 }

/** Rises fast at first and never quite arrives. */
function estimatedPercent({ modelId, kind, durationSeconds, elapsedSeconds }: ProgressInput) {
  const expected = Math.max(1, typicalSeconds(modelId, kind, durationSeconds) ?? usualSeconds[kind])
  const elapsed = Number.isFinite(elapsedSeconds) ? Math.max(0, elapsedSeconds) : 0
  return Math.min(90, Math.round(90 * (1 - Math.exp((-1.5 * elapsed) / expected))))
}

const readPercent = (value?: number | null) =>
  typeof value === 'number' && value >= 0 && value <= 100 ? Math.round(value) : null
