// i18n-ignore-file
import { commandLines } from '#tools/local-cloud/frame/commands'
import type { Turn } from './conversation.ts'
import { directorRequestIn, directorSample } from './director.ts'
import { sampleAnswer, SUMMARY } from './fixed-answers.ts'

export type Part =
  { type: 'reasoning' | 'text'; text: string } | { type: 'call'; name: string; arguments: string }

export type Answer = {
  parts: Part[]
  /** Seconds before the first word. */
  delay: number
  /** A status to answer with instead, always or for the first time only. */
  fail: { status: number; once: boolean } | null
  /** Breaks the connection in the middle of the last part. */
  cut: boolean
}

type Line = { word: string; rest: string }

/** These end a turn; the others add to the turn that they stand before. */
const speeches: Record<string, (rest: string, results: string[]) => Part> = {
  say: rest => ({ type: 'text', text: rest.replaceAll('\\n', '\n') }),
  long: rest => ({ type: 'text', text: countWords(Number(rest) || 100) }),
  call: (rest, results) => {
    const [, name = '', input = ''] = /^(\S+)\s*(.*)$/.exec(rest) ?? []
    return { type: 'call', name, arguments: withResults(input || '{}', results) }
  },
}
const modifiers = new Set(['think', 'slow', 'fail', 'cut'])

/**
 * Answers as the last user text scripts it, one line for each turn: after `!call list {}` and the tool's result comes
 * the next line. Without a script it repeats the request, or tells an agent's user what it is.
 */
export function scriptAnswer(turns: Turn[], { instructions = '', offersTools = false } = {}): Answer {
  // the conversation to be summed up is quoted in the request, with all its scripts
  if (instructions.startsWith('You are a context summarization assistant')) return plainAnswer(SUMMARY)
  // a director's turn has one request; what the user seems to say after it is a reminder to check
  const director = directorRequestIn(turns[0]?.text)
  if (director && !commandLines(director.instruction).length) return plainAnswer(directorSample(director))
  const asked = director ? 0 : turns.findLastIndex(({ who }) => who === 'user')
  const request = director?.instruction ?? turns[asked]?.text ?? ''
  const since = turns.slice(asked + 1)
  if (offersTools && !since.length && !commandLines(request).length)
    return plainAnswer(sampleAnswer(turns[asked]!))
  const lines = scriptedTurns(request)[countReplies(since)] ?? []

  const results = since.filter(({ who }) => who === 'tool').map(({ text }) => text)
  const line = (word: string) => lines.find(entry => entry.word === word)
  const spoken = lines.find(({ word }) => word in speeches)
  const speech = spoken
    ? speeches[spoken.word]!(spoken.rest, results)
    : { type: 'text' as const, text: smallTalk(request, since) }
  const [status = '', once] = line('fail')?.rest.split(/\s+/) ?? []
  const thought = line('think')?.rest
  return {
    parts: [...(thought ? [{ type: 'reasoning' as const, text: thought }] : []), speech],
    delay: line('slow') ? Number(line('slow')!.rest) || 10 : 0,
    fail: line('fail') ? { status: Number(status) || 500, once: once === 'once' } : null,
    cut: line('cut') !== undefined,
  }
}

const plainAnswer = (text: string): Answer => ({
  parts: [{ type: 'text', text }],
  delay: 0,
  fail: null,
  cut: false,
})

/** The text "$2.node.id" stands for that member of what the second call has answered. */
function withResults(input: string, results: string[]) {
  return input.replace(/"\$(\d+)((?:\.[\w-]+)+)"/g, (written, call: string, path: string) => {
    try {
      const members = path.slice(1).split('.')
      const value = members.reduce((holder, member) => holder[member], JSON.parse(results[Number(call) - 1]!))
      return JSON.stringify(value) ?? written
    } catch {
      return written // that call has failed, or answered something else
    }
  })
}

function scriptedTurns(request: string) {
  const groups: Line[][] = [[]]
  for (const line of commandLines(request)) {
    if (line.word in speeches) {
      groups.at(-1)!.push(line)
      groups.push([])
    } else if (modifiers.has(line.word)) groups.at(-1)!.push(line)
  }
  return groups
}

/** Several items in a row are one reply; a tool's result ends it. */
const countReplies = (turns: Turn[]) =>
  turns.filter(({ who }, index) => who === 'model' && turns[index - 1]?.who !== 'model').length

function smallTalk(request: string, since: Turn[]) {
  const result = since.findLast(({ who }) => who === 'tool')
  const chinese = /\p{Script=Han}/u.test(request)
  // the app adds a line on its references to the user's words
  const quoted = shorten(result?.text ?? request.replace(/\nreferenceManifest=.*$/, ''))
  if (result) return chinese ? `好了，工具返回：${quoted}` : `Done. The tool answered: ${quoted}`
  return chinese ? `好的，收到：${quoted}` : `Sure, you said: ${quoted}`
}

const shorten = (text: string) => (text.length > 200 ? `${text.slice(0, 200).trim()}…` : text.trim())

const countWords = (count: number) =>
  Array.from({ length: count }, (_none, index) => `word${index + 1}`).join(' ')
