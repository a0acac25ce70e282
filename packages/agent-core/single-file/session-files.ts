import { lstat, mkdir, realpath, unlink, writeFile } from 'node:fs/promises'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'

/** Where a conversation's model keeps its side of it. */
export const sessionFileOf = (folder: string, conversation: string) =>
  join(folder, `${conversation.replace(/[^\w-]+/g, '-').slice(0, 120) || 'conversation'}.jsonl`)

/** A new one is empty: it gets its header when a turn opens it. */
export async function ensureAgentSessionFile(folder: string, conversation: string) {
  const file = sessionFileOf(folder, conversation)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await writeFile(file, '', { flag: 'wx', mode: 0o600 }).catch(error => {
    if (error.code !== 'EEXIST') throw error
  })
  return file
}

/** Conversations are project files, which anybody may edit: the path in one is followed only inside the folder. */
export async function isSafeAgentSessionFile(folder: string, file: unknown): Promise<boolean> {
  if (!folder.trim() || typeof file !== 'string' || !isAbsolute(file) || /[\0%]/.test(file)) return false
  const steps = stepsDown(resolve(folder), resolve(file))
  if (!steps) return false
  try {
    for (let depth = 0; depth < steps.length; depth++)
      if ((await lstat(join(folder, ...steps.slice(0, depth)))).isSymbolicLink()) return false
    return (await lstat(file)).isFile() && Boolean(stepsDown(await realpath(folder), await realpath(file)))
  } catch {
    return false // what can't be looked at isn't opened
  }
}

/** Deletes a session, and says whether it did. */
export async function resetAgentSession(folder: string, file: unknown) {
  if (!(await isSafeAgentSessionFile(folder, file))) return false
  return unlink(file as string).then(
    () => true,
    () => false,
  )
}

function stepsDown(folder: string, file: string) {
  const way = relative(folder, file)
  const steps = way.split(sep)
  return way && steps[0] !== '..' && !isAbsolute(way) ? steps : undefined
}
