/*
 * Pairs each media kind with its label, in a function so that every call looks the texts up again.
 */
import { t, translateUi } from '#renderer/i18n'
import type { MediaKind } from '#contracts/models/media-models'

export type AssetKindText = { kind: MediaKind; label: string }

export const assetKinds = (): AssetKindText[] => [
  { kind: 'image', label: translateUi('图片') },
  { kind: 'video', label: translateUi('视频') },
  { kind: 'audio', label: t('studio.assets.audio') },
]
