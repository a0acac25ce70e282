/*
 * Connects a text stream to one of the app's own models. Access is checked first, then the model's
 * settings, and only then is a meter made; the returned fetchImpl sends each call through that
 * meter. The caller reads the bill and a possible refusal through two closures over the same
 * state.
 */
import type { Connect } from '#cloud-client/text-streams/stream-text'
import { UNAVAILABLE } from '#cloud-client/text-streams/stream-text'
import { failure } from '#contracts/errors'
import { OFFICIAL_PROVIDER_ID } from '#contracts/models/text-models'
import { type AiHost, type AiSession, barrierOf } from './host-services.ts'

/** The app's own models, each call of which is charged. */
export const connectOwnModels =
  <Session extends AiSession>(host: AiHost<Session>): Connect<Session> =>
  async ({ providerId, modelId }, { session, operation, openStream }) => {
    if (providerId !== OFFICIAL_PROVIDER_ID) throw failure('供应商不存在，请在设置 → 文本模型里重新添加')
    const { assertTextAccess, assertTextIdentity, createTextMeter } = host.cloudServices
    await assertTextAccess(session)
    const own = ownSettings(host, session, modelId)
    const meter = createTextMeter(session, 'compat_text')
    let refusal: unknown
    // what has been sent is charged, so it runs to its end, with a reader or without
    operation.continueAfterDisconnect(true)
    const fetchImpl: typeof fetch = async (...call) => {
      // A rejection here is kept for refusal() and thrown on, so neither openStream nor the
      // meter's fetch is reached.
      await operation
        .dispatch(() => assertTextIdentity(session))
        .catch(error => Promise.reject((refusal = error)))
      openStream()
      return meter.fetch(...call)
    }
    return {
      settings: { ...own, fetchImpl },
      metered: { billing: () => meter.summary(), refusal: () => refusal },
    }
  }

function ownSettings<Session extends AiSession>(
  { management, cloudServices }: AiHost<Session>,
  session: Session,
  modelId: string,
) {
  // The order of the checks decides which refusal is given: a service that is switched off answers
  // 503 before an unknown or paused model is looked at.
  const { enabled, ...settings } = cloudServices.textSettings(modelId, session)
  if (!enabled) throw failure(UNAVAILABLE, 503)
  if (!settings.apiKey) throw failure('模型服务暂时不可用，请稍后再试', 503)
  const modelEntry = cloudServices.textModelById(modelId)
  if (!modelEntry) throw failure('不支持的文本模型')
  const barrier = barrierOf(management, session, modelId)
  if (barrier)
    throw failure(barrier === 'paused' ? '这个文本模型已暂停' : '这个文本模型未对你的账号开放', 403)
  return { ...settings, modelId, modelEntry }
}
