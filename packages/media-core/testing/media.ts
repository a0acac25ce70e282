import { execFileSync } from 'node:child_process'

/** Makes a media file with the real program; `source` is a lavfi graph such as `testsrc=s=64x48:d=1`. */
export function makeMedia(file: string, source: string, options: string[] = []) {
  execFileSync('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', source, ...options, file])
  return file
}

/** Processes whose command line holds the text. */
export function processesWith(text: string) {
  const lines = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\n')
  return lines.filter(line => line.includes(text))
}

/** The first video stream as ffprobe sees it. */
export function probeVideo(file: string) {
  const output = execFileSync('ffprobe', ['-v', 'error', '-of', 'json', '-show_streams', file])
  return JSON.parse(output.toString()).streams.find(
    (stream: { codec_type: string }) => stream.codec_type === 'video',
  )
}
