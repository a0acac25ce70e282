import { failure } from '#contracts/errors'
import { requestJson } from '#renderer/requests'
import { analysisAddress } from './analysis-address.ts'

const PEAKS = 128
const BARS = 48

/** How loud a sound is along its length, from 0 to 1, and how many seconds that is: 0 where only a player can tell. */
export type Waveform = { peaks: number[]; duration: number }

/** The server knows it of project files; others are decoded here. */
export async function loadWaveform(src: string, signal: AbortSignal): Promise<Waveform> {
  const address = analysisAddress(src, { waveform: 1 })
  if (address) {
    const { peaks, duration } = await requestJson(address, { signal })
    const isPeak = (peak: unknown) => typeof peak === 'number' && peak >= 0 && peak <= 1
    if (!Array.isArray(peaks) || peaks.length !== PEAKS || !peaks.every(isPeak)) throw failure('无法读取音频')
    return { peaks, duration: Number(duration) || 0 }
  }
  const reply = await fetch(src, { signal })
  if (!reply.ok) throw failure('无法读取音频')
  const sound = await new OfflineAudioContext(1, 1, 48000).decodeAudioData(await reply.arrayBuffer())
  const channels = Array.from({ length: sound.numberOfChannels }, (_, index) => sound.getChannelData(index))
  return { peaks: waveformBars(channels), duration: sound.duration }
}

/** The loudest sample of each stretch, where the loudest of all is 1. */
function waveformBars(channels: readonly ArrayLike<number>[], count = PEAKS) {
  if (!Number.isInteger(count) || count < 1) throw new RangeError('波形条数必须为正整数')
  const bars = loudest(channels, count)
  const most = Math.max(...bars) || 1
  return bars.map(bar => bar / most)
}

/** The bars as upright lines in a box of 512 by 100. */
export const waveformPath = (peaks: readonly number[]) =>
  loudest([peaks], BARS)
    .map((peak, index) => {
      const half = Math.max(6, peak * 88) / 2
      return `M${(((index + 0.5) * 512) / BARS).toFixed(2)} ${(50 - half).toFixed(2)}V${(50 + half).toFixed(2)}`
    })
    .join('')

function loudest(channels: readonly ArrayLike<number>[], count: number) {
  const length = Math.max(0, ...channels.map(channel => channel.length))
  return Array.from({ length: count }, (_, bar) => {
    const first = Math.floor((bar * length) / count)
    const end = Math.max(first + 1, Math.floor(((bar + 1) * length) / count))
    let most = 0
    for (const channel of channels)
      for (let index = first; index < Math.min(end, channel.length); index++)
        if (Number.isFinite(channel[index])) most = Math.max(most, Math.abs(channel[index]!))
    return most
  })
}
