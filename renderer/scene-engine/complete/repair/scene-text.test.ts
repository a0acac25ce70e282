/*
 * Pins down how almost-right JSON is repaired, how the rest is diagnosed, how numeric expressions
 * are calculated and when a scene counts as deployable. Most cases are table rows that pair an
 * input with its outcome, so the same few assertions serve them all.
 */
import { expect, test } from 'vitest'
import { evaluateNumericExpression } from './numeric-expression.ts'
import { validateSceneContent } from './scene-content.ts'
import { parseSceneJsonText } from './scene-text.ts'

// Comment marks, commas and Math names inside strings must survive untouched. Powers group from
// the right, so 2**3**2 is 2**9, or 512.
test.each([
  ['```JSON\n{"a": 1}\n```', { a: 1 }],
  ['{"url": "http://x/*y*/", // why\n /* so */ "b": "1+1,]", }', { url: 'http://x/*y*/', b: '1+1,]' }],
  [
    '[0, -Math.PI/2, Math.SQRT1_2, (1+2)*3, 2**-1, 2*-3, -0.50, 1e-3,]',
    [0, -Math.PI / 2, Math.SQRT1_2, 9, 0.5, -6, -0.5, 0.001],
  ],
  ['{"say": "\\"Math.PI\\"", "n": 2**3**2}', { say: '"Math.PI"', n: 512 }],
])('repairs %j', (text, value) => expect(parseSceneJsonText(text)).toEqual(value))

// A string given to toThrow needs to be only a part of the message. The row with 100,000
// parentheses checks that deep nesting still ends in the ordinary diagnosis.
test.each(
  [
    ['{"objectList": [{', "truncated (missing 1 ']' and 2 '}')"],
    ['{"a": 1/0}', 'Context: ...{"a": 1/0}... An arithmetic expression'],
    ['{"a": -2**2}', 'Invalid scene JSON after sanitization: '],
    ['{"a": 1--2}', 'Invalid scene JSON'],
    ['{"a": 01+2}', 'arithmetic expression'],
    ['{"a": 2*e}', 'Invalid scene JSON'],
    ['{"a": Math.sqrt(2)}', 'Unresolved Math.*'],
    ['```yaml\n{}\n```', 'This is often invalid JSON structure.'],
    [`[${'('.repeat(100_000)}1]`, 'Invalid scene JSON'],
  ].map(([text, diagnosis]) => ({ text, diagnosis })),
)('diagnoses: $diagnosis', ({ text, diagnosis }) => expect(() => parseSceneJsonText(text)).toThrow(diagnosis))

// A number is the expected result, a string a part of the expected error. The sign binds before
// the power, so -2^2 is 4, and 1 + 6 - (-3) gives 10.
test.each([
  ['2^3^2', 512],
  ['-2^2', 4],
  ['1 + 2 * 3 - -7 % 4', 10],
  ['pi * r + MAX(1, 2.5e1, .5)', 2 * Math.PI + 25],
  ['max()', 'Function "max" returned a non-finite value'],
  ['constructor', 'Unknown numeric constant or variable "constructor"'],
  ['alert(1)', 'Unknown numeric function "alert"'],
  ['1 2', 'Unexpected token "2"'],
  ['(1', 'Expected ")"'],
  ['1 + .', 'Invalid number at 4'],
  ['1 $', 'Unexpected character "$" at 2'],
  ['', 'Expected a number, constant, function, or parenthesized expression'],
  ['1/0', 'Numeric expression result must be finite'],
])('calculates %j', (expression, outcome) => {
  const calculate = () => evaluateNumericExpression(expression, { r: '2' })
  if (typeof outcome === 'number') expect(calculate()).toBe(outcome)
  else expect(calculate).toThrow(outcome)
})

test('says whether a written scene has anything to deploy', () => {
  // Each text gets one check further than the one before it.
  const errors = ['{}', '{"worldInfo": {}}', '{"worldInfo": {"boxModelList": []}}'].map(validateSceneContent)
  expect(errors).toMatchObject([
    { error: 'missing worldInfo or standard objectList/sceneConfig' },
    { error: 'missing boxModelList' },
    { error: expect.stringContaining('no deployable content') },
  ])
  // The domain of the nested hole shows up among the features, while totalItems still counts only
  // the one top-level record.
  expect(
    validateSceneContent('{"objectList": [{"objType": "box", "holes": [{"domain": "a.b"}]},]}'),
  ).toMatchObject({
    ok: true,
    objectCount: 1,
    usage: { listsUsed: ['objectList'], objTypes: ['box', 'domain', 'domain:a.b', 'b'], totalItems: 1 },
  })
})
