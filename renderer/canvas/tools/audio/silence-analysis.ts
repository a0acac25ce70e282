/*
 * Asks the app's server where a sound is silent and returns the stretches between. The settings
 * become query parameters through analysisAddress, and the answer counts as an analysis once its
 * fields are checked, so a caller gets usable ranges or a failure. silenceNotice then picks the
 * message for the status.
 */
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import type { TimeRange } from '#renderer/canvas/tools/ffmpeg/audio-operation'
import { requestJson } from '#renderer/requests'
import { analysisAddress } from './analysis-address.ts'

export type SilenceSettings = { thresholdDb: number; minSilence: number; padding: number }

/** `segments` are the sound between the silences. */
export type AudioSilenceAnalysis = {
  revision: string
  duration: number
  segments: TimeRange[]
  status?: string
}

export const defaultSilenceSettings: SilenceSettings = { thresholdDb: -40, minSilence: 0.4, padding: 0.04 }

/**
 * An answer with more is refused whole, not cut short; processAudioTool takes no more either.
 */
const MOST_SEGMENTS = 100

export async function analyzeSilence(src: string, settings: SilenceSettings, signal: AbortSignal) {
  const address = analysisAddress(src, { silence: 1, ...settings })
  if (!address) throw failure('请使用桌面端进行静音分析')
  const answer = await requestJson(address, { signal, failed: () => msg`静音分析失败` })
  if (!isSilenceAnalysis(answer)) throw failure('静音分析结果无效或片段超过 100 段，请调整参数后重试')
  return answer
}

/** A translation key. */
export function silenceNotice({ status }: AudioSilenceAnalysis) {
  if (status === 'all_silent') return '未检测到高于阈值的声音，请调整阈值后重试。'
  if (status === 'no_silence') return '未检测到符合条件的静音，已保留整段。'
  return '已按静音生成可编辑片段，请试听后确认导出。'
}

function isSilenceAnalysis(answer: JsonRecord): answer is AudioSilenceAnalysis {
  const { revision, duration, segments } = answer
  if (typeof revision !== 'string' || !revision || typeof duration !== 'number' || !(duration > 0))
    return false
  // The hair allows for rounding: with a duration of 10, an end of 10.0000005 passes. An empty
  // list passes too.
  const fits = (range?: TimeRange) =>
    range && range.start >= 0 && range.end > range.start && range.end <= duration + 1e-6
  return Array.isArray(segments) && segments.length <= MOST_SEGMENTS && segments.every(fits)
}
