import { colourTags, convertedTo } from '#contracts/media/film-colours'
import { exactTime, soundLayout } from '#renderer/canvas/tools/ffmpeg/probe'
import type { RemakeRange } from '#renderer/canvas/tools/video/rules/remake-draft'
import { framesFilter, remakeAudioLayout, streamDelay, type RemakeVideo } from './remake-video.ts'

/** A stretch of the merged video, counted in frames at the source's rate: no rounding adds up then. */
export type Piece = { input: number; video: RemakeVideo; first: number; last: number }

const USUAL_SOUND = { channels: 2, channel_layout: 'stereo' }

/** The source is input 0; the clips follow in the order of their ranges. */
export function mergePieces(
  source: RemakeVideo,
  ranges: readonly RemakeRange[],
  clips: readonly RemakeVideo[],
) {
  const frameAt = (seconds: number) => Math.round(Math.min(seconds, source.duration) * source.fps)
  const kept = (from: number, to: number): Piece => ({
    input: 0,
    video: source,
    first: frameAt(from),
    last: frameAt(to),
  })
  return [
    ...ranges.flatMap(({ start, end }, index): Piece[] => [
      kept(ranges[index - 1]?.end ?? 0, start),
      { input: index + 1, video: clips[index]!, first: 0, last: frameAt(end) - frameAt(start) },
    ]),
    kept(ranges.at(-1)!.end, source.duration),
  ].filter(({ first, last }) => last > first)
}

/** End in `[remadeVideo]`. */
export function pictureFilters(source: RemakeVideo, pieces: readonly Piece[]) {
  const { sarNumerator, sarDenominator } = source.geometry
  const chains = pieces.map(({ input, video, first, last }, index) => {
    const filters = [
      `setpts=PTS-${exactTime(video.begins)}/TB`,
      framesFilter(source.rate, first, last, video),
      ...(input ? fitInto(source, video) : []),
      `setsar=${sarNumerator}/${sarDenominator}:max=65535`,
      'format=yuv420p',
    ]
    return `[${input}:${video.picture.index}]${filters.join()}[v${index}]`
  })
  const all = pieces.map((_, index) => `[v${index}]`).join('')
  // concat can only guess how long a piece's last frame lasts
  return [
    ...chains,
    `${all}concat=n=${pieces.length}:v=1:a=0,setpts=N/(${source.rate})/TB,${colourTags(source.colours)}[remadeVideo]`,
  ]
}

/** As large as it fits, in the middle, between black bars. */
function fitInto(
  { geometry: { width, height, displayRatio }, colours }: RemakeVideo,
  { geometry: clip }: RemakeVideo,
) {
  const share = clip.displayRatio / displayRatio
  // a model rounds its sides: a bar of less than a hundredth is no other shape
  if (Math.abs(share - 1) < 0.01) return [`scale=${width}:${height}:${convertedTo(colours)}`]
  const even = (side: number) => Math.max(2, 2 * Math.floor(side / 2))
  const size = share > 1 ? [width, even(height / share)] : [even(width * share), height]
  return [`scale=${size.join(':')}:${convertedTo(colours)}`, `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2`]
}

/** One track in which each piece has its own sound, or silence. End in `[remadeAudio0]` for track 0. */
export function soundFilters(source: RemakeVideo, pieces: readonly Piece[], track: number) {
  const model = [source, ...pieces.map(({ video }) => video)].find(({ sounds }) => sounds[track])
  const { layout, rate } = remakeAudioLayout(model?.sounds[track] ?? USUAL_SOUND)
  const chains = pieces.map(({ input, video, first, last }, index) => {
    const [start, end] = [first, last].map(frame => exactTime(frame / source.fps))
    const cut = `atrim=start=${start}:end=${end},asetpts=PTS-STARTPTS[a${track}_${index}]`
    const sound = video.sounds[track]
    if (!sound) return `anullsrc=r=${rate}:cl=${layout},${cut}`
    const inStep = `adelay=${Math.round(streamDelay(video.probe, sound) * rate)}S:all=1`
    const alike = `aresample=${rate},aformat=sample_fmts=fltp,${soundLayout(sound, layout)}`
    return `[${input}:a:${track}]asetpts=PTS-STARTPTS,${alike},${inStep},apad,${cut}`
  })
  const all = pieces.map((_, index) => `[a${track}_${index}]`).join('')
  return [...chains, `${all}concat=n=${pieces.length}:v=0:a=1[remadeAudio${track}]`]
}
