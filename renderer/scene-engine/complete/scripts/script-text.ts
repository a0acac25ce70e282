import { parseEventScript } from './parser.ts'
import type { Program, Statement } from './program.ts'

const RUN_LINE = /^(await\s+)?run\s+(\S.*)$/i

/** A script in which whole lines may run scene commands. These stand between statements, never inside a block. */
export function parseEventScriptText(text: string): Program {
  const body: Statement[] = []
  let pending: string[] = []
  for (const line of text.split(/\r?\n/)) {
    const [isRun, awaited, command = ''] = RUN_LINE.exec(line.trim()) ?? []
    if (!isRun) {
      pending.push(line)
      continue
    }
    flush()
    body.push({ type: awaited ? 'AwaitRun' : 'Run', commandText: command.trim().replace(/;$/, '').trimEnd() })
  }
  flush()
  return { type: 'Program', body }

  function flush() {
    const statements = pending.join('\n').trim()
    if (statements) body.push(...parseEventScript(statements).body)
    pending = []
  }
}
