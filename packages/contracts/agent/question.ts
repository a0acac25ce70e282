import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'

export const ASK_USER_FIELD_TYPES = [
  'input',
  'textarea',
  'radio',
  'checkbox',
  'select',
  'inputNumber',
  'switch',
] as const

export type AskUserField = {
  id: string
  label: string
  type: (typeof ASK_USER_FIELD_TYPES)[number]
  options: string[]
  required?: boolean
  placeholder?: string
}

/** What the agent asks: one choice among `options` (or an answer of the user's own), or a form of `fields`. */
export type QuestionContent = { title: string; question: string; options: string[]; fields: AskUserField[] }

/** A question that waits. Its answer is expected under `callId`. */
export type AskUserQuestion = QuestionContent & { callId: string; toolCallId?: string }

export type QuestionAnswer = { answer: string } | { values: Record<string, unknown> } | { skipped: true }

/** `closed`: the answer came after the agent had stopped waiting. */
export type AnswerResult = QuestionAnswer | { closed: true }

/** The tool's result when nobody answered in time. */
export type UnansweredQuestion = { unanswered: true; waitedMinutes: number; note: string }

export const FIELD_ID_PATTERN = /^[A-Za-z][A-Za-z0-9]{0,63}$/

/** The answer that the body of a request holds. */
export function readQuestionAnswer(body: Record<string, unknown>): QuestionAnswer {
  if (body.skipped === true || body.cancelled === true) return { skipped: true }
  return isRecord(body.values) ? { values: body.values } : { answer: String(body.answer ?? '') }
}

/** The question in the arguments of a model's call, with its texts trimmed. */
export function validateAskUserQuestion(args: Record<string, unknown>): QuestionContent {
  const title = trimmed(args.title, 100)
  if (!title) throw failure('提问标题不能为空且不能超过 100 个字符')
  const question = trimmed(args.question, 4000)
  if (!question) throw failure('问题说明不能为空且不能超过 4000 个字符')
  const options = readOptions(args.options, 8)

  const { fields: given = [] } = args
  if (!Array.isArray(given) || given.length > 12) throw failure('表单字段格式或数量不正确')
  if (given.length && args.options !== undefined) throw failure('表单字段和顶层选项不能同时提供')
  const fields = given.map(readField)
  if (hasDoubles(fields.map(field => field.id))) throw failure('提问字段名称不能重复')
  return { title, question, options, fields }
}

function readField(field: unknown): AskUserField {
  if (!isRecord(field) || !isFieldId(field.id)) throw failure('提问字段名称不可用')
  const label = trimmed(field.label, 200)
  if (!label) throw failure('字段标题不能为空且不能超过 200 个字符')
  const type = ASK_USER_FIELD_TYPES.find(known => known === field.type)
  if (!type) throw failure('提问字段类型不可用')
  const { required, placeholder } = field
  if (required !== undefined && typeof required !== 'boolean') throw failure('字段 required 必须是布尔值')
  const options = readOptions(field.options, 20)
  if (!options.length && ['radio', 'checkbox', 'select'].includes(type))
    throw failure('选择类字段必须提供选项')
  if (placeholder !== undefined && (typeof placeholder !== 'string' || placeholder.length > 300))
    throw failure('字段提示格式不正确')
  return {
    id: field.id,
    label,
    type,
    options,
    ...(required !== undefined && { required }),
    ...(placeholder !== undefined && { placeholder }),
  }
}

/** Ids become the keys of the answer's values. */
const isFieldId = (id: unknown): id is string =>
  typeof id === 'string' && FIELD_ID_PATTERN.test(id) && id !== 'constructor' && id !== 'prototype'

function readOptions(given: unknown = [], most: number) {
  if (!Array.isArray(given) || given.length > most) throw failure('提问选项格式或数量不正确')
  const options = given.map(option => trimmed(option, 300))
  if (options.includes('')) throw failure('选项不能为空且不能超过 300 个字符')
  if (hasDoubles(options)) throw failure('提问选项不能重复')
  return options
}

/** Empty for what is no text or too long. */
function trimmed(given: unknown, longest: number) {
  const text = typeof given === 'string' ? given.trim() : ''
  return text.length <= longest ? text : ''
}

const hasDoubles = (list: string[]) => new Set(list).size < list.length
