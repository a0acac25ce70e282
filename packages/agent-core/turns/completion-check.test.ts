/*
 * Replays short sequences of tool calls through a completion check and tests whether it still has
 * something to ask for. The names in a table row are keys of `steps`, noted from left to right.
 */
import { expect, test } from 'vitest'
import { VIDEO_REVIEW_CONTENT } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'
import { createCompletionCheck } from './completion-check.ts'

const look = (summary: object): Step => ['inspectDocument', {}, { summary, [VIDEO_REVIEW_CONTENT]: [] }]
type Step = [name: string, args: JsonRecord, result: unknown]
/**
 * `edit` answers with a JSON string and the others with objects, so both forms that `note` reads
 * are covered.
 */
const steps = {
  edit: ['editStage', {}, '{"objectIds":["a"]}'],
  noChange: ['editStage', {}, { changed: false, applied: 1 }],
  read: ['readDocument', { section: 'plan' }, { valid: true }],
  demand: ['setDirectorRequirements', {}, {}],
  giveUp: ['reportDirectorLimitation', {}, { abandoned: true, originalScenePreserved: true }],
  look: look({}),
  pass: look({ checks: { passed: true } }),
  fail: look({ checks: { passed: false } }),
  fromAbove: look({ view: 'top', checks: { passed: true } }),
  blind: look({ framesReturned: 0, checks: [] }),
} satisfies Record<string, Step>

// `edit pass` needs no read because passed checks count as validation too; `edit look` lacks that.
test.each([
  ['noChange', true],
  ['edit read', false],
  ['edit look', false],
  ['edit read look', true],
  ['edit pass', true],
  ['pass edit', false],
  ['edit pass demand', false],
  ['edit read fail', false],
  ['edit read fromAbove', false],
  ['edit read blind', false],
  ['edit giveUp', true],
])('%s: complete is %s', (names, complete) => {
  const check = createCompletionCheck({ canInspect: true })
  for (const name of names.split(' ')) check.note(...(steps[name as keyof typeof steps] as Step))
  expect(!check.followUp()).toBe(complete)
})
