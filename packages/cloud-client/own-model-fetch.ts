import { statusOf } from '#contracts/errors'
import { recordOf } from '#contracts/json'
import { TEXT_MODEL_FAILURES } from '#contracts/models/text-model-errors'
import { nameBodyErrors } from '#runtime-core/http/response-body'
import { wasNeverSent } from '#runtime-core/model-transport'
import type { CloudGateway } from './cloud-gateway.ts'

/**
 * The fetch for the service's own text models, for clients that try again by themselves. Each answer is paid: what the
 * service may have done comes as a failure that they leave alone.
 */
export function createOwnModelFetch(cloud: CloudGateway): typeof fetch {
  return async (input, { method, body, headers, signal } = {}) => {
    const sent = new Headers(headers)
    sent.delete('authorization') // the service knows the user by the session, which only the gateway holds
    const request = { method, rawBody: body ?? undefined, headers: sent, signal: signal ?? undefined }
    try {
      const response = await cloud.request(String(input), request)
      if (await isUnheard(response)) return refusal(424, TEXT_MODEL_FAILURES.unheard)
      return nameBodyErrors(response, error =>
        signal?.aborted ? error : new Error(TEXT_MODEL_FAILURES.other),
      )
    } catch (error) {
      if (signal?.aborted || wasNeverSent(error)) throw error
      const status = statusOf(error)
      return status ? refusal(status, (error as Error).message) : refusal(424, TEXT_MODEL_FAILURES.unheard)
    }
  }
}

/** Something on the way has answered in the service's place, and not because it was busy. */
async function isUnheard(response: Response) {
  if (response.status !== 502) return false
  const { answered } = recordOf(await response.clone().json())
  return answered !== undefined && answered !== 429 && answered !== 503
}

const refusal = (status: number, message: string) =>
  Response.json({ error: { message } }, { status, headers: { 'x-should-retry': 'false' } })
