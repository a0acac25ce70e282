import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { buildPcmWav, pcmFormats, type PcmSampleFormat } from './pcm-wav.ts'

const ffmpeg = (command: string, input?: Uint8Array) =>
  new Uint8Array(execFileSync('ffmpeg', ['-v', 'error', ...command.split(' '), '-'], { input }))

test.each(Object.keys(pcmFormats) as PcmSampleFormat[])(
  'ffmpeg hears %s the same in the WAV',
  async format => {
    const raw = ffmpeg(`-f lavfi -i aevalsrc=0.9*sin(2000*t)|0.3*sin(900*t):s=8000:d=0.05 -f ${format}`)
    const wav = await buildPcmWav(raw.buffer, { sampleRate: 8000, channels: 2, format }).bytes()
    const wanted = new Int16Array(ffmpeg(`-f ${format} -ar 8000 -ac 2 -i - -f s16le`, raw).buffer)
    const heard = new Int16Array(ffmpeg('-i - -ar 8000 -ac 2 -f s16le', wav).buffer)
    expect(heard).toHaveLength(800)
    expect(Math.max(...[...heard].map((sample, at) => Math.abs(sample - wanted[at]!)))).toBeLessThanOrEqual(1)
  },
)

test.each([0, 3])('%i bytes are no whole frames', length => {
  expect(() =>
    buildPcmWav(new ArrayBuffer(length), { sampleRate: 8000, channels: 1, format: 's16le' }),
  ).toThrow('不完整采样帧')
})
