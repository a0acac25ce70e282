/*
 * Turns a question call into content that a form can show, and the answers to it into text.
 * `readQuestion` brings loosely shaped arguments into a fixed form; the other functions work on
 * that form, together with what the user entered or the runtime recorded. A question without
 * fields is answered freely, by a choice, some text or both.
 */
import type { AgentToolCall } from '#contracts/agent/chat-message'
import type { AskUserField, QuestionContent } from '#contracts/agent/question'
import { msg } from '#contracts/i18n/message'
import { isRecord, listOf, trimmed, type JsonRecord } from '#contracts/json'
import { failureWords, readToolCall } from '#renderer/agent-chat/tools/read-tool-call'
import { listText, translateUi } from '#renderer/i18n'
import type { QuestionDraft } from './question-drafts.ts'

type Entered = Pick<QuestionDraft, 'selected' | 'text' | 'values'>

/** The question of a call. Once it no longer waits there are only its arguments, which are as the model wrote them. */
export function readQuestion(tool: AgentToolCall): QuestionContent {
  const { args } = readToolCall(tool)
  // A key in `tool.question` wins over the same key in the arguments.
  const { title, question, options, fields }: JsonRecord = { ...args, ...tool.question }
  // Options are trimmed, then stripped of blanks and duplicates. Fields without an id are dropped,
  // since values are stored by id.
  return {
    title: trimmed(title) || trimmed(args.title) || translateUi('请确认'),
    question: trimmed(question),
    options: [...new Set(listOf(options).map(trimmed).filter(Boolean))],
    fields: listOf(fields)
      .filter(isRecord)
      .map(readField)
      .filter(({ id }) => id),
  }
}

const readField = (field: JsonRecord): AskUserField => ({
  id: String(field.id ?? field.field ?? ''),
  label: String(field.label ?? field.title ?? field.id ?? ''),
  type: (field.type ?? 'input') as AskUserField['type'],
  options: listOf(field.options).map(String),
  placeholder: trimmed(field.placeholder),
  required: Boolean(field.required),
})

/** The value of each field, in the form's order, also of those that nobody has touched. */
export function fieldValues(fields: AskUserField[], values: Entered['values']) {
  // A map finds only what was entered, where a plain lookup of an id like "constructor" would find
  // an inherited property.
  const entered = new Map(Object.entries(values))
  const untouched = (type: string) => (type === 'checkbox' ? [] : type === 'switch' ? false : '')
  // Only null and undefined count as untouched; an entered `false` or empty string stays.
  return Object.fromEntries(fields.map(({ id, type }) => [id, entered.get(id) ?? untouched(type)]))
}

/**
 * Selected "A" with the text " because " gives "A" and "because" on two lines.
 */
export const freeAnswer = ({ selected, text }: Entered) => [selected, text.trim()].filter(Boolean).join('\n')

/**
 * An untouched checkbox is `[]`, which reads as an empty string and blocks a required field. An
 * untouched switch reads "false", so it never does.
 */
export function isComplete({ fields }: QuestionContent, entered: Entered) {
  if (!fields.length) return freeAnswer(entered) !== ''
  const values = fieldValues(fields, entered.values)
  return fields.every(({ id, required }) => !required || String(values[id]).trim() !== '')
}

/** What was entered, in words. */
export const enteredText = ({ fields }: QuestionContent, entered: Entered) =>
  fields.length ? formatValues(fields, fieldValues(fields, entered.values)) : freeAnswer(entered)

/** What the runtime has recorded, in words. */
export const recordedText = ({ fields }: QuestionContent, { answer, values }: JsonRecord) =>
  typeof answer === 'string' ? answer : isRecord(values) ? formatValues(fields, values) : undefined

export const failureText = (tool: AgentToolCall) =>
  translateUi(failureWords(tool) || '提问未完成，可以在输入框里继续。')

/**
 * Goes through the values, not the fields, so a recorded id that matches no field still appears,
 * under the id itself. Entries with empty text are left out.
 */
function formatValues(fields: AskUserField[], values: JsonRecord) {
  return Object.entries(values)
    .map(([id, value]) => [fields.find(field => field.id === id)?.label || id, valueText(value)])
    .filter(([, text]) => text)
    .map(([label, text]) => translateUi(msg`${label}：${text}`))
    .join('\n')
}

/**
 * Booleans come first, so that `false` is written out as a word.
 */
function valueText(value: unknown) {
  if (typeof value === 'boolean') return translateUi(value ? '是' : '否')
  return Array.isArray(value) ? listText(value.map(String)) : String(value ?? '')
}
