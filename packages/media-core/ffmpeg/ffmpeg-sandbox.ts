import { mkdir, mkdtemp, open, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { failure } from '#contracts/errors'

export type SandboxFile = { path: string; file: string }

/** A private folder with copies of project files under their own paths, in which one command runs. */
export class FfmpegSandbox implements AsyncDisposable {
  readonly folder: string
  /** What was brought in, as it was then. */
  readonly #known = new Map<string, string>()

  private constructor(folder: string) {
    this.folder = folder
  }

  static async create() {
    return new FfmpegSandbox(await mkdtemp(join(tmpdir(), 'quor-ffmpeg-')))
  }

  async [Symbol.asyncDispose]() {
    await rm(this.folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined)
  }

  /** The place of a project path, with the folders above it. */
  async place(path: string) {
    const file = resolve(this.folder, path)
    if (!file.startsWith(this.folder + sep)) throw failure('FFmpeg 文件路径越界', 403)
    await mkdir(dirname(file), { recursive: true })
    return file
  }

  /** Brings a file in. Gives false for a playlist, which stays out: filters open what it names, wherever that is. */
  async bring(path: string, copy: (file: string) => Promise<void>) {
    const file = await this.place(path)
    await copy(file)
    if (await isPlaylist(file)) {
      await rm(file)
      return false
    }
    this.#known.set(file, await stateOf(file))
    return true
  }

  async write(path: string, text: string) {
    const file = await this.place(path)
    await writeFile(file, text)
    this.#known.set(file, await stateOf(file))
  }

  /** New and changed files. Links are no files of the command's making and are left. */
  async outputs(): Promise<SandboxFile[]> {
    const entries = await readdir(this.folder, { recursive: true, withFileTypes: true })
    const outputs: SandboxFile[] = []
    for (const entry of entries) {
      if (!entry.isFile()) continue
      const file = join(entry.parentPath, entry.name)
      if (this.#known.get(file) === (await stateOf(file))) continue
      outputs.push({ path: relative(this.folder, file).replaceAll(sep, '/'), file })
    }
    return outputs
  }
}

async function stateOf(file: string) {
  const { size, mtimeNs } = await stat(file, { bigint: true })
  return `${size} ${mtimeNs}`
}

/** As far as ffmpeg looks into a file to learn its format. */
const PROBE_BYTES = 1024 * 1024

async function isPlaylist(file: string) {
  await using handle = await open(file)
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(PROBE_BYTES), 0, PROBE_BYTES, 0)
  const head = buffer.toString('latin1', 0, bytesRead)
  return /#EXTM3U|ffconcat version|dash:profile|<CompositionPlaylist/i.test(head)
}
