import { mkdir, readFile, rename, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { randomUUID } from 'node:crypto'
import { failure } from '#contracts/errors'
import { runFfmpeg } from '#tools/local-cloud/media/ffmpeg'
import { createLane } from '#tools/local-cloud/media/lane'
import type { Area } from '#tools/local-cloud/media/look'
import { type MediaPlan, renderPlan } from '#tools/local-cloud/media/render'
import { films, works } from './works.ts'

export type LibraryMedia = ReturnType<typeof createLibraryMedia>

type Folder = { folder: string; signal: AbortSignal }

/** The library's pictures and clips, drawn when somebody first looks at them. */
export function createLibraryMedia(directory: string) {
  const home = join(directory, 'library')
  const lane = createLane(3)
  const ending = new AbortController()
  const making = new Map<string, Promise<void>>()

  /** Makes a file or folder beside its place and moves it there when it is whole. */
  async function make(name: string, draw: (where: Folder) => Promise<string>) {
    const folder = join(home, `${randomUUID()}.partial`)
    try {
      await mkdir(folder, { recursive: true })
      const made = await lane(() => draw({ folder, signal: ending.signal }))
      await mkdir(dirname(join(home, name)), { recursive: true })
      await rename(made, join(home, name))
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }

  async function ensure(name: string, draw: (where: Folder) => Promise<string>) {
    const found = await stat(join(home, name)).catch(() => null)
    if (!found) {
      if (!making.has(name))
        making.set(
          name,
          make(name, draw).finally(() => making.delete(name)),
        )
      await making.get(name)
    }
    return join(home, name)
  }

  function file(name: string) {
    const plan = planOf(name)
    if (!plan) throw failure('请求的内容不存在', 404)
    return ensure(name, async ({ folder, signal }) => {
      const [piece] = await renderPlan(plan, { folder, signal, salt: name, onProgress: () => undefined })
      return piece!.file
    })
  }

  /** Cuts a film into the pieces that a player loads one by one. */
  async function stream(film: string) {
    const whole = await file(`showcase/films/${film}.mp4`)
    return ensure(`streams/${film}`, async ({ folder, signal }) => {
      const pieces = ['-hls_time', '2', '-hls_playlist_type', 'vod', '-hls_segment_filename', 'part%d.ts']
      await runFfmpeg(['-i', whole, '-c', 'copy', '-f', 'hls', ...pieces, 'index.m3u8'], { folder, signal })
      return folder
    })
  }

  return {
    file,
    /** A piece of a film's stream, or its list of pieces. */
    async streamFile(film: string, name: string) {
      if (!/^(index\.m3u8|part\d+\.ts)$/.test(name)) throw failure('请求的内容不存在', 404)
      return join(await stream(film), name)
    },
    playlist: async (film: string) => readFile(join(await stream(film), 'index.m3u8'), 'utf8'),
    async stop() {
      ending.abort()
      await Promise.allSettled(making.values())
    },
  }
}

/** What to draw for a file name, or nothing for a name that the library doesn't have. */
function planOf(name: string): MediaPlan | null {
  const [, id, file] = /^images\/(\d+)\/(image_[1-3]\.jpg|video_1\.jpg|video_1\.mp4)$/.exec(name) ?? []
  const work = works.find(entry => entry.id === id)
  if (work && !work.lost && file?.startsWith(work.media)) return draw(file, work)

  const [, shown, extension = ''] =
    /^showcase\/(?:films\/([\w-]+)|sign-in-[12])\.(mp4|webp)$/.exec(name) ?? []
  if (!extension || (shown && !films.some(({ id }) => id === shown))) return null
  return draw(extension, { width: 960, height: 540 })
}

/** Without words: the app writes them beside or over it, in the reader's language. */
function draw(name: string, { width, height }: Area): MediaPlan {
  const size = { caption: '', width, height }
  if (name.endsWith('mp4'))
    return { kind: 'video', ...size, seconds: 6, scenes: [], sound: true, soundtrack: null, format: 'mp4' }
  const format = name.endsWith('webp') ? 'webp' : 'jpeg'
  const drawn = { cutOut: null, opaque: true, sources: [], mask: null, boxes: [] }
  return { kind: 'image', ...size, format, pictures: 1, ...drawn }
}
