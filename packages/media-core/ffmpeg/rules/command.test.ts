/*
 * Tries the command rules on whole command lines. `check` turns a line into one output group for
 * `assertAllowedRun`, which returns quietly or throws. The first table holds lines that must pass,
 * and the second pairs each refused line with the text that the error has to name. The remaining
 * tests cover input options and probes.
 */
import { expect, test } from 'vitest'
import { assertAllowedProbe, assertAllowedRun } from './command.ts'

/** The last word is the output. */
function check(line: string) {
  // Splits at every single space, so no value in the tables may contain one, not even inside
  // quotes.
  const args = line.split(' ')
  assertAllowedRun([{ target: args.pop(), args }])
}

// In the last line `-` passes because `-f null` precedes it. That format is then used up, so
// `second.png` has to pass by its extension.
test.each([
  '-t 4 -an -vf setpts=PTS-STARTPTS -vcodec libx264 -f mp4 -map 0:v:0 -preset fast -crf 16 -movflags +faststart b.x',
  '-map_metadata:s:v:0 -1 -acodec copy -map 0:a? -disposition:a:0 default+dub -metadata:s:v:0 rotate=0 b.mp4',
  '-vn -acodec libmp3lame -b:a 320k -f ipod b.m4a',
  '-filter_complex [0:v:0]fps=30000/1001:start_time=0,tpad=stop_mode=clone,trim=end_frame=9[v];anullsrc=r=8000:cl=5.1(side),adelay=5S:all=1[a] b.mp4',
  "-vf select='gt(scene,0.4)',split[a][b];[a]palettegen[p];[b][p]paletteuse -loop 0 b.gif",
  "-vf subtitles=subs/a.srt:force_style='Fontsize=20,Bold=1',lut3d=looks/a.cube,drawtext=textfile=a.txt:x=(w-tw)/2 b.mp4",
  '-vf movie=logo1.png[m];[in][m]overlay logo2.png',
  '-f segment -segment_time 2 -reset_timestamps 1 parts/%03d.mp4',
  '-x264-params keyint=30:no-scenecut=1:stats=pass.log -attach font.ttf b.mkv',
  '-af volumedetect -f null - -frames:v 1 second.png b.mp4',
])('allows %s', check)

// The later `movie` rows refuse reading what the run might write: `a%d.mp4` starts with `a` and
// ends with `.mp4`, so it could become `a1.mp4`. `A.mp4` and `a.mp4` count as one file.
test.each([
  ['frei0r', '-vf null,frei0r=filter_name=x b.mp4'],
  ['frei0r', "-filter:v [a]fr'ei'0r@x b.mp4"],
  ['-f hls', '-f hls b.mp4'],
  ['-f dash', '-f:v dash b.mp4'],
  ['b.m3u8', '-an b.m3u8'],
  ['c.mpd', '-f mp4 a.x c.mpd b.mp4'],
  ['%d.m3u8', '-f segment %d.m3u8'],
  ['-segment_format hls', '-f segment -segment_format hls %d.ts'],
  ['udp:host:1.ts', '-an udp:host:1.ts b.mp4'],
  ['-', '-f mp4 - b.mp4'],
  ['-report', '-report b.mp4'],
  ['-/vf', '-/vf graph.txt b.mp4'],
  ['-metadata', '-metadata b.mp4'],
  ['-attach', '-attach settings/providers.json b.mkv'],
  ['-x264-params', '-x264-params dump-yuv=x b.mp4'],
  ['-x265-params', '-x265-params csv=../x b.mp4'],
  ['drawtext', '-vf drawtext=textfile=../x b.mp4'],
  ['drawtext', '-vf drawtext=../font.ttf b.mp4'],
  ['scale', '-vf scale=/w=x b.mp4'],
  ['movie', '-vf movie=a.mp4:f=lavfi b.mp4'],
  ['movie', '-vf movie=%{.%}./a.png b.mp4'],
  ["null='", "-vf null=' b.mp4"],
  ['a.mp4', '-vf metadata=print:file=A.mp4,movie=a.mp4 b.mp4'],
  ['a1.mp4', '-vf movie=a1.mp4 -f image2 a%d.mp4'],
  ['a.mp4', '-vf movie=a.mp4 -f image2 -start_number 4 a.mp%d'],
  ['a=b.mp4', '-vf movie=filename=a=b.mp4 -f image2 a=b.mp4'],
  ['a=b.mp4', '-vf movie=filename=a=b.mp4 -x264-params pass=1:stats=a=b.mp4 c.mp4'],
  ['1\u0307.mp4', '-vf movie=1\u0307.mp4 -f image2 %d\u0307.mp4'],
  ['-x264-params', '-x264-params stats=\t../x b.mp4'],
])('refuses %s in %s', (what, line) => {
  // The optional word lets an option stand before the refused text, as in `-vf frei0r`.
  expect(() => check(line)).toThrow(new RegExp(`不支持 FFmpeg 参数：(\\S+ )?${RegExp.escape(what)}`))
})

test('an input is read only as media', () => {
  // Without a target the group belongs to an input, so `-f` is held against the readable formats,
  // not the muxers.
  expect(() => assertAllowedRun([{ args: ['-f', 'lavfi'] }])).toThrow('-f lavfi')
})

test('a probe only reads its one input', () => {
  assertAllowedProbe(
    '-threads 1 -select_streams 0 -show_frames -show_entries frame=pts_time -read_intervals 1%'.split(' '),
  )
  // A bare `other.mp4` is no option, and a final `-show_entries` has no value left to take.
  for (const args of [['-o', 'a.json'], ['-f', 'lavfi'], ['other.mp4'], ['-report'], ['-show_entries']])
    expect(() => assertAllowedProbe(args)).toThrow('不支持 FFmpeg 参数')
})
