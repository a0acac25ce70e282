import type { JsonRecord } from '#contracts/json'
import type { MediaModel, ModelControl } from '#contracts/models/media-models'

type Controlled = Pick<MediaModel, 'controls'>

/** The model's own controls in a generation mode, such as "text". */
export const controlsForMode = (model: Controlled | undefined, mode: string) =>
  (model?.controls ?? []).filter(({ modes }) => !modes || modes.includes(mode))

/** What the model takes of the values that a node has gathered, perhaps for other models. */
export const pickModelParameters = (
  model: Controlled | undefined,
  mode: string,
  values: JsonRecord = {},
): JsonRecord =>
  Object.fromEntries(
    controlsForMode(model, mode)
      .map(control => [control.key, values[control.key], control] as const)
      .filter(([, value, control]) => takes(control, value))
      .map(([key, value]) => [key, value]),
  )

const labels: Record<string, string> = { seed: '随机种子', creativeMode: '生成模式' }

/** A translation key. */
export const controlLabel = ({ key, label }: ModelControl) => labels[key] ?? label

function takes({ type, options = [], integer, min, max }: ModelControl, value: unknown) {
  if (value === undefined || value === null || value === '' || value === false) return false
  if (type === 'boolean') return value === true
  if (type === 'select') return options.includes(String(value))
  if (typeof value !== 'number' || !Number.isFinite(value) || (integer && !Number.isInteger(value)))
    return false
  return value >= (min ?? -Infinity) && value <= (max ?? Infinity)
}
