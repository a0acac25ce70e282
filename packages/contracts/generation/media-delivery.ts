import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'

/** The protocol by which generated media are saved on the device, and what this app speaks of it. */
const DESKTOP_MEDIA_PROTOCOL = 1
export const DESKTOP_MEDIA_CAPABILITIES = { mediaProtocols: [DESKTOP_MEDIA_PROTOCOL] } as const

export const DELIVERY_STATES = { PENDING: 'pending', SAVED: 'saved', EXPIRED: 'expired' } as const

/** One result that the device has saved: the cloud may drop its copy. */
export type DeliveryResult = { id: string; size: number; sha256: string }

/** Refuses a cloud service whose configuration doesn't offer saving on the device. */
export function assertDesktopMediaProtocol(config: unknown) {
  const desktop = isRecord(config) ? config.desktop : undefined
  const protocols = isRecord(desktop) ? desktop.mediaProtocols : undefined
  if (!Array.isArray(protocols) || !protocols.includes(DESKTOP_MEDIA_PROTOCOL))
    throw failure('当前服务暂不支持桌面文件保存，请稍后重试或联系支持。', 503, {
      code: 'DESKTOP_MEDIA_PROTOCOL_UNAVAILABLE',
    })
}

export function assertDeliveryResults(results: unknown): asserts results is DeliveryResult[] {
  const complete =
    Array.isArray(results) &&
    results.length >= 1 &&
    results.length <= 32 &&
    results.every(isDeliveryResult) &&
    new Set(results.map(({ id }) => id)).size === results.length
  if (!complete) throw failure('设备保存确认不完整')
}

function isDeliveryResult(value: unknown): value is DeliveryResult {
  if (!isRecord(value)) return false
  const { id, size, sha256 } = value
  return (
    typeof id === 'string' &&
    id !== '' &&
    Number.isSafeInteger(size) &&
    (size as number) > 0 &&
    typeof sha256 === 'string' &&
    /^[\da-f]{64}$/.test(sha256)
  )
}
