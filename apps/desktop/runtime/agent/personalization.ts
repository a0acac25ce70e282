import { hash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { PersonalDocument } from '#contracts/api/personalization'
import { failure, statusOf, unlessMissing } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import { writeFileAtomic } from '#runtime-core/atomic-file'
import type { RuntimeServices } from '#runtime/services'

export type Personalization = ReturnType<typeof createPersonalization>

const UNWRITTEN: PersonalDocument = { content: '', revision: null }

/** What the user has written for the agent: `agents`, `memory` and `system` in each project, and `global` for all. */
export function createPersonalization({ files, computer, options }: RuntimeServices) {
  const globalFile = join(options.directory, 'instructions.md')
  const inTurn = createQueue()

  async function read(kind: unknown): Promise<PersonalDocument> {
    if (kind === 'global') return readGlobal()
    const file = await files.read(projectFile(kind)).catch(unlessMissing)
    return file ? { content: file.bytes.toString(), revision: file.revision } : UNWRITTEN
  }

  /** A file that can't be read isn't an empty one: the next save would replace it. */
  async function readGlobal() {
    try {
      return globalDocument(await readFile(globalFile))
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return UNWRITTEN
      throw error
    }
  }

  async function write(kind: unknown, { content, revision }: PersonalDocument): Promise<PersonalDocument> {
    const bytes = Buffer.from(content)
    if (kind === 'global') return inTurn(() => writeGlobal(bytes, revision))
    try {
      return {
        content,
        ...(await files.writeBytes({
          path: projectFile(kind),
          mime: 'text/markdown',
          bytes,
          revision,
        })),
      }
    } catch (error) {
      throw statusOf(error) === 409 ? changedElsewhere() : error
    }
  }

  async function writeGlobal(bytes: Buffer, revision: string | null) {
    if ((await readGlobal()).revision !== revision) throw changedElsewhere()
    await writeFileAtomic(globalFile, bytes)
    return globalDocument(bytes)
  }

  /** As every turn reads them, with what device control has to say. */
  async function promptTexts(memoryEnabled = true) {
    const text = async (kind: string) => (await read(kind)).content.trim()
    return {
      system: await text('system'),
      global: await text('global'),
      project: await text('agents'),
      memory: memoryEnabled ? await text('memory') : '',
      additional: await computer.instructions(),
    }
  }

  return { read, write, promptTexts }
}

function projectFile(kind: unknown) {
  if (kind !== 'agents' && kind !== 'memory' && kind !== 'system') throw failure('不支持的个性化文档')
  return `settings/${kind}.md`
}

const globalDocument = (bytes: Buffer) => ({
  content: bytes.toString(),
  revision: hash('sha256', bytes).slice(0, 20),
})

const changedElsewhere = () => failure('内容已被其他窗口修改，请重新加载后再保存', 409)
