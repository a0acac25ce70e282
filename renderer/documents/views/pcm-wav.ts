import { failure } from '#contracts/errors'

type Format = {
  label: string
  bytes: number
  /** As 16 bits. Absent: WAV holds it as it is. */ read?: Reader
}
type Reader = (data: DataView, at: number) => number

function fromFloat(value: number) {
  const held = Number.isFinite(value) ? Math.max(-1, Math.min(1, value)) : 0
  return Math.round(held * (held < 0 ? 32768 : 32767))
}
const upperBits: Reader = (data, at) => data.getInt16(at)

export const pcmFormats = {
  u8: { label: '8 位无符号', bytes: 1 },
  s16le: { label: '16 位整数（小端）', bytes: 2 },
  s24le: { label: '24 位整数（小端）', bytes: 3, read: (data, at) => data.getInt16(at + 1, true) },
  s32le: { label: '32 位整数（小端）', bytes: 4, read: (data, at) => data.getInt16(at + 2, true) },
  f32le: { label: '32 位浮点（小端）', bytes: 4, read: (data, at) => fromFloat(data.getFloat32(at, true)) },
  s16be: { label: '16 位整数（大端）', bytes: 2, read: upperBits },
  s24be: { label: '24 位整数（大端）', bytes: 3, read: upperBits },
  s32be: { label: '32 位整数（大端）', bytes: 4, read: upperBits },
  f32be: { label: '32 位浮点（大端）', bytes: 4, read: (data, at) => fromFloat(data.getFloat32(at)) },
} satisfies Record<string, Format>

export type PcmSampleFormat = keyof typeof pcmFormats
export type PcmParameters = { sampleRate: number; channels: number; format: PcmSampleFormat }

const MOST = 2 ** 32 - 1
const HEADER = 44

/** Raw samples say nothing of themselves; a player needs them as a WAV file. */
export function buildPcmWav(samples: ArrayBuffer, { sampleRate, channels, format }: PcmParameters) {
  if (!Object.hasOwn(pcmFormats, format)) throw failure('不支持的 PCM 采样格式')
  const { bytes, read }: Format = pcmFormats[format]
  const width = Math.min(bytes, 2)
  const frame = channels * width
  const size = (samples.byteLength / bytes) * width
  const padded = size + (size % 2)
  if (!Number.isInteger(sampleRate) || sampleRate < 1 || sampleRate > MOST)
    throw failure('PCM 采样率必须为正整数')
  if (!Number.isInteger(channels) || channels < 1 || frame > 65535) throw failure('PCM 声道数超出 WAV 范围')
  if (sampleRate * frame > MOST) throw failure('PCM 字节率超出 WAV 范围')
  if (!size || samples.byteLength % (channels * bytes)) throw failure('PCM 数据为空或包含不完整采样帧')
  if (36 + padded > MOST) throw failure('PCM 数据超出 RIFF 4 GiB 范围')

  const file = new Uint8Array(HEADER + padded)
  const wav = new DataView(file.buffer)
  for (const [at, name] of [
    [0, 'RIFF'],
    [8, 'WAVEfmt '],
    [36, 'data'],
  ] as const)
    file.set(new TextEncoder().encode(name), at)
  for (const [at, value] of [
    [4, 36 + padded],
    [16, 16],
    [24, sampleRate],
    [28, sampleRate * frame],
    [40, size],
  ])
    wav.setUint32(at!, value!, true)
  for (const [at, value] of [
    [20, 1],
    [22, channels],
    [32, frame],
    [34, width * 8],
  ])
    wav.setUint16(at!, value!, true)

  const data = new DataView(samples)
  if (!read) file.set(new Uint8Array(samples), HEADER)
  else
    for (let index = 0; index < size / 2; index++)
      wav.setInt16(HEADER + index * 2, read(data, index * bytes), true)
  return new Blob([file], { type: 'audio/wav' })
}
