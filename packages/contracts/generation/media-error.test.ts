/*
 * Checks how failures of media models are classified, condensed and masked. Texts go straight to
 * the rules, payloads go through the diagnostic line first, and error objects go to the evidence
 * that is kept of them.
 */
import { expect, test } from 'vitest'
import { referenceImageError, upstreamImageError } from './image-error.ts'
import { mediaErrorDiagnostic, mediaErrorEvidence, mediaFailureCopy } from './media-error.ts'

// Several rows depend on the order of the rules: `OutputVideoSensitiveContentDetected` also fits
// the general pattern for "sensitive". The busy row is recognised by the copy's own message, and
// the last row finds nothing because the text is cut before `；参考素材=`.
test.each([
  ['invalid_image_format', 'reference_invalid'],
  ['ModelNotOpen: x', 'media_model_not_activated'],
  ['Unable to decode the video', 'media_video_invalid'],
  ['OutputVideoSensitiveContentDetected', 'media_output_rejected'],
  ['safety_violations=[violence, sexual_content]', 'media_content_rejected'],
  ['Timeout while fetching  resource', 'media_reference_unavailable'],
  ['file_size exceeds 10 MB', 'media_file_large'],
  ['duration must be 5', 'media_parameters'],
  ['insufficient_quota', 'media_unavailable'],
  ['模型服务繁忙，请稍后重试', 'media_busy'],
  ['一切正常；参考素材=real person', undefined],
])('%s: %s', (text, category) => expect(mediaFailureCopy(text)?.category).toBe(category))

test('the diagnostic names status, code and message wherever the payload keeps them', () => {
  expect(mediaErrorDiagnostic({ fail_reason: { code: 7, message: 'm' } }, '', 429).diagnostic).toBe(
    '[media-error] [HTTP 429] [7] m',
  )
  // `msg` and `message` both count, and the 3 has neither, so it drops out.
  expect(mediaErrorDiagnostic({ detail: [{ msg: 'a' }, { message: 'b' }, 3] }).message).toBe('a；b')
  // 500 isn't one of the statuses that get a tag, so only the fallback follows the prefix.
  expect(mediaErrorDiagnostic(null, 'fallback', 500).diagnostic).toBe('[media-error] fallback')
})

// The 403 row has no words at all and is classified by its status tag. The 500 row matches no
// rule, so the general answer for server errors applies.
test.each([
  [400, { error: { code: 'InvalidParameter', message: 'too complex to decompose' } }, 422, 'LAYER_COMPLEX'],
  [429, {}, 429, 'UPSTREAM_BUSY'],
  [403, {}, 503, 'MEDIA_UNAVAILABLE'],
  [400, { error: 'Invalid image data' }, 422, 'IMAGE_INVALID'],
  [500, { message: 'boom' }, 502, 'UPSTREAM_FAILED'],
])('an image model that answers %i %o', (status, payload, answered, code) =>
  expect(upstreamImageError(status, payload)).toMatchObject({ status: answered, code }),
)

test('only an unreadable image is the reference image’s fault', () => {
  expect(referenceImageError('unsupported image type')?.category).toBe('reference_invalid')
  expect(referenceImageError('overloaded')).toBeUndefined()
})

test('evidence keeps the causes and no secret', () => {
  // The outer error below has neither code nor status, so both must be found one step down the
  // chain of causes.
  const cause = Object.assign(new Error('inner'), { code: 'ECONNRESET', mediaHttpStatus: 502 })
  const secrets = [
    'authorization: Bearer abc.def',
    'Authorization: Basic dXNlcjpwYXNz',
    '"api_key":"k-1234567"',
    'cookie: a=secret1; b=secret2',
  ]
  for (const secret of secrets) {
    const error = Object.assign(new Error(`see https://u:p@host/x?k=1 ${secret}`, { cause }), { cause })
    const evidence = mediaErrorEvidence(error)
    expect(evidence).toMatchObject({ status: 502, error: { code: 'ECONNRESET', codes: ['ECONNRESET'] } })
    // The label before a credential survives, so that a reader still sees what kind of value was
    // there.
    expect(evidence.error.message).toMatch(/^see \[address\] \W?\w+.*\[credential\]/)
    expect(evidence.error.message).not.toMatch(/abc|dXNl|1234567|secret|host/)
  }
  // An error that is its own cause must not keep the walk going forever.
  cause.cause = cause
  expect(mediaErrorEvidence(cause).status).toBe(502)
})
