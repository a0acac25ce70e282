/*
 * Checks which brand a model, provider or agent leads to, and how a drawing's box becomes a
 * square. The returned markup is turned back into its key in the artwork, so that the tables can
 * name brands.
 */
import { expect, test } from 'vitest'
import { artwork } from './artwork.ts'
import { agentClientLogo, modelLogo, providerLogo, squareAround } from './brand-logo.ts'

/** Normalised marks differ from the artwork in their box alone. */
const brandOf = (markup: string) => {
  const shape = (svg: string) => svg.replace(/viewBox="[^"]*"/, '')
  // Empty markup stays "", and markup that matches no artwork counts as letters.
  return Object.entries(artwork).find(([, svg]) => shape(svg) === shape(markup))?.[0] ?? (markup && 'letters')
}

// "chatglm" has no separator before "glm", and a space doesn't end a word, so "claude sonnet 4.5"
// finds nothing either.
test.each([
  ['gpt-4o', 'openai'],
  ['o3-mini', 'openai'],
  ['gpt4all', 'openai'],
  ['chatglm', ''],
  ['claude sonnet 4.5', ''],
  ['anthropic/claude-3-5-sonnet', 'anthropic'],
  ['nano-banana-pro', 'google'],
  ['wan2.2-t2v', 'qwen'],
  ['seedance-1-pro', 'doubao'],
  ['H3', 'minimax'],
  ['hy3free', 'hunyuan'],
  ['magi-1', 'letters'],
])('the model %s shows %s', (model, brand) => expect(brandOf(modelLogo(model))).toBe(brand))

// Without a scheme the endpoint doesn't parse as a URL, so the name decides.
test.each([
  ['Zhipu GLM', '', 'zhipu'],
  ['Moonshot (Kimi)', '', ''],
  ['openai', 'https://eu.api.deepseek.com/v1', 'deepseek'],
  ['openai', 'api.deepseek.com', 'openai'],
  ['my own', 'https://notdeepseek.com', ''],
])('the provider %s at "%s" shows %s', (name, endpoint, brand) =>
  expect(brandOf(providerLogo(name, endpoint))).toBe(brand),
)

test('agents show theirs, and unknown models that of their provider', () => {
  expect(brandOf(agentClientLogo('Claude-Code'))).toBe('claudeCode')
  expect(agentClientLogo('someone')).toBe('')
  expect(brandOf(modelLogo('house-blend', 'deepseek'))).toBe('deepseek')
})

test('marks stand in the middle of a square', () => {
  expect(squareAround([1, 1, 22, 22, 0.9])).toBe('-0.222 -0.222 24.444 24.444')
  expect(squareAround([0, 3, 24, 17.66])).toBe('0 -0.17 24 24')
  expect(squareAround([3.5, 1, 17, 22])).toBe('1 1 22 22')
})
