import { isRecord } from '#contracts/json'
import { readMarkup, tagText } from './prompt-markup.ts'

/** A prompt as it is edited and stored: lines of written text with things between that aren't letters. */
export type PromptModel = PromptItem[][]

export type PromptItem =
  | { type: 'Write'; text: string }
  /** Markup of tags; `prompt-markup.ts` reads and writes it. It never goes into a page as it stands. */
  | { type: 'Custom'; html: string }
  | { type: 'Input'; key: string; placeholder: string; text?: string }
  | { type: 'Mention'; id: string; name: string }
  | { type: 'Select' | 'Trigger'; id: string; name: string; key: string }

const fields: Record<PromptItem['type'], string[]> = {
  Write: ['text'],
  Custom: ['html'],
  Input: ['key', 'placeholder'],
  Mention: ['id', 'name'],
  Select: ['id', 'name', 'key'],
  Trigger: ['id', 'name', 'key'],
}

export const isPromptModel = (value: unknown): value is PromptModel =>
  Array.isArray(value) && value.every(line => Array.isArray(line) && line.every(isPromptItem))

function isPromptItem(item: unknown) {
  if (!isRecord(item) || typeof item.type !== 'string' || !Object.hasOwn(fields, item.type)) return false
  const texts = fields[item.type as PromptItem['type']].map(field => item[field])
  if (item.type === 'Input' && item.text !== undefined) texts.push(item.text)
  return texts.every(text => typeof text === 'string')
}

export const promptModelFromText = (text: string): PromptModel =>
  text.split(/\r\n?|\n/).map(line => [{ type: 'Write', text: line }])

/** The text that is sent to models; a tag stands in it as its marker. */
export const promptModelToText = (model: PromptModel) =>
  model.map(line => line.map(itemText).join('')).join('\n')

export function itemText(item: PromptItem): string {
  switch (item.type) {
    case 'Write':
      return item.text
    case 'Custom':
      return readMarkup(item.html)
        .map(part => (typeof part === 'string' ? part : tagText(part)))
        .join('')
    case 'Input':
      return item.text || item.placeholder
    case 'Mention':
      return `@${item.name}`
    case 'Trigger':
      return item.key + item.name
    case 'Select':
      return item.name
  }
}

/** A line as editors need it: text at both ends and between any two other things, and never two texts in a row. */
export function arrangeLine(items: readonly PromptItem[]): PromptItem[] {
  const line: PromptItem[] = [{ type: 'Write', text: '' }]
  for (const item of items) {
    const last = line.at(-1)!
    if (item.type !== 'Write') line.push(item, { type: 'Write', text: '' })
    else if (last.type === 'Write') line[line.length - 1] = { type: 'Write', text: last.text + item.text }
  }
  return line
}
