import { expect, test, vi } from 'vitest'
import { z } from 'zod'
import { parseToolArguments } from './tool-arguments.ts'

const schema = z.strictObject({
  path: z.string(),
  mode: z.enum(['fit', 'fill']).optional(),
  name: z.string().min(1).optional(),
  note: z.string().optional(),
  at: z.union([z.number(), z.strictObject({ x: z.number() })]).optional(),
  list: z.array(z.strictObject({ size: z.number().max(9) })).optional(),
})
const parse = (args: unknown) => parseToolArguments('node:show', schema, args, { onlyRejected: true })

test.each([
  [{}, '- path: required, expected string'],
  [{ path: 7 }, '- path: Invalid input: expected string, received number (received 7)'],
  [{ path: '', mode: 'x'.repeat(90) }, `- mode: must be one of "fit", "fill" (received "${'x'.repeat(79)}…)`],
  [
    { path: '', size: 1 },
    '- (arguments): unknown field "size". Allowed fields: path, mode, name, note, at, list.',
  ],
  [{ path: '', at: 'top' }, '- at: matches none of the allowed forms (value: Invalid input: expected number'],
  [
    { path: '', list: [{ size: 1 }, { size: 10 }] },
    '- list.1.size: Too big: expected number to be <=9 (received 10)',
  ],
  [{ path: '', list: [{ size: 1, big: 1 }] }, '- list.0: unknown field "big".\nissues'],
  ['all', '- (arguments): Invalid input: expected object, received string (received "all")'],
])('an agent is told how to mend %j', async (args, line) => {
  await expect(parse(args)).rejects.toThrow(`Invalid arguments for node:show:\n${line}`)
})

test('a function without fields says so', async () => {
  const parsing = parseToolArguments('node:getConfig', z.strictObject({}), { quote: true })
  await expect(parsing).rejects.toThrow('unknown field "quote". It takes no fields.\n')
})

test('of many faults, the first twelve are told', async () => {
  const list = Array.from({ length: 20 }, () => ({ size: 10 }))
  const { message, issues } = await parse({ path: '', list }).catch(error => error)
  const lines = message.split('\n')
  expect([issues.length, lines.length, lines[13]]).toEqual([12, 15, '- …and 8 more'])
  expect(lines[14]).toMatch(/^issues: \[\{"path":"list\.0\.size","code":"too_big"/)
})

test('empty values count as left out where they can’t be meant', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  expect(await parse({ path: '', name: '', note: '' })).toEqual({ path: '', note: '' })
  expect(await parseToolArguments('show', schema, { path: '', note: '' })).toEqual({ path: '' })
})
