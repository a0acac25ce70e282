/*
 * Turns the page's answer about the director's stage into what a model can look at: a summary with
 * the checks, and up to four JPEG frames, each preceded by a text made from its time. Results of
 * other calls pass through unchanged. Frames are validated one by one before their data is used,
 * and an answer without frames still yields its summary, with an error added to the checks.
 */
import { failure } from '#contracts/errors'
import { isRecord, recordOf, type JsonRecord } from '#contracts/json'
import { translate } from '#runtime-core/translation'
import { bytesOf, type ImagePart, isJpeg, reviewResult, textPart } from './model-media.ts'
import { NOTES } from './tool-texts.ts'

const REVIEW_FIELDS = [
  ...['checks', 'recovery', 'pendingSceneCameraCheck', 'pendingSceneCameraCheckNote'],
  ...['pendingCameraChecks', 'pendingCameraChecksNote', 'pendingPoseChecks', 'pendingPoseChecksNote'],
  ...['pendingTrajectoryCheck', 'pendingTrajectoryCheckNote'],
]

/** What a model gets of the page's answer to a call: a look at the director's stage comes as pictures. */
export function pageResultForModel({ name, args }: { name: string; args: JsonRecord }, result: unknown) {
  // Through nodeTools the operation is named in args.name; otherwise the tool's own name tells it.
  const looks =
    name === 'nodeTools'
      ? args.name === 'node:inspectScene' || args.name === 'node:inspectDirectorTrajectory'
      : name === 'inspectDocument' || name === 'inspectTrajectory'
  return looks ? directorPreviewContent(result) : result
}

export function directorPreviewContent(result: unknown) {
  if (!isRecord(result)) throw noPreview()
  const { frames } = result
  // Review fields at the top of the result are spread last, so they win over fields of the same
  // name in its summary.
  const summary: JsonRecord = {
    ...(isRecord(result.summary) && result.summary),
    ...Object.fromEntries(Object.entries(result).filter(([field]) => REVIEW_FIELDS.includes(field))),
  }
  if (!Array.isArray(frames) || !frames.length) return reviewResult(withoutFrames(result, summary))
  if (!result.summary || frames.length > 4) throw noPreview()

  const images = frames.map(readFrame)
  // Needed beside the limit for one frame: 1,400,000 base64 characters are about 1,050,000 bytes,
  // and four such frames come to 4,200,000, just over the 4,194,304 allowed.
  if (bytesOf(images) > 4 * 1024 * 1024) throw badPicture()
  return reviewResult(
    summary,
    images.flatMap((image, index) => [textPart(NOTES.rendered(frames[index].time)), image]),
  )
}

const noPreview = () => failure('场景回看未返回有效画面')
const badPicture = () => failure('场景回看画面无效或过大')

function readFrame(frame: unknown): ImagePart {
  const { time, mimeType, data } = recordOf(frame)
  const encoded = typeof data === 'string' && data.length <= 1_400_000 && /^[A-Za-z\d+/]+={0,2}$/.test(data)
  if (!Number.isFinite(time) || Number(time) < 0 || mimeType !== 'image/jpeg' || !encoded)
    throw failure('场景回看画面格式无效')
  // Four base64 characters decode to at most three bytes, enough for the two that isJpeg compares,
  // so the whole picture need not be decoded.
  if (!isJpeg(Buffer.from(data.slice(0, 4), 'base64'))) throw badPicture()
  return { type: 'image', mimeType, data }
}

/** The checks that were made still count; the model is told to look again. */
function withoutFrames(result: JsonRecord, summary: JsonRecord): JsonRecord {
  const message = translate('场景回看未返回有效画面，请重新回看；已有检查结果见 checks')
  const times = (Array.isArray(summary.samples) ? summary.samples : [])
    .map(sample => sample?.time)
    .filter(Number.isFinite)
  // Samples at 1.5, 0.5 and 3 give one range from 0.5 to 3, used when the result names no failed
  // ranges itself. Without times, Math.min would give Infinity, hence the empty list.
  const sampled = times.length ? [{ start: Math.min(...times), end: Math.max(...times) }] : []
  return {
    ...summary,
    checks: [...[result.checks ?? []].flat(), { code: 'preview_frames_missing', severity: 'error', message }],
    failedTimeRanges: result.failedTimeRanges ?? result.failureRanges ?? result.failedRanges ?? sampled,
    framesReturned: 0,
  }
}
