/*
 * Checks how profile files are parsed, which tools a sub-agent ends up with, and how a user's
 * folder combines with the built-in one. The first two work on strings put together by `file`; the
 * last reads a temporary folder and the real built-in profiles.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loadAgentProfiles, parseAgentProfile, readModelAssignments } from './agent-profiles.ts'
import { agentPlan } from './delegation-plans.ts'

const file = (head: string, body = 'Work.') => `---\n${head}\n---\n${body}`
const parse = (text: string) => parseAgentProfile(text, 'user', 'a.md')
const named = 'name: a\ndescription: d\n'

// The long body alone has exactly 65,536 bytes, which would still pass; the front matter takes the
// file over the limit.
test.each([
  [file(named, 'x'.repeat(65_536)), '文件超过 64KB'],
  [file('name: [a'), 'frontmatter'],
  [file('name: Writer\ndescription: d'), 'name 只能'],
  ['Only words', 'name 只能'],
  [file('name: a'), '缺少 description'],
  [file(named, ' '), '正文为空'],
])('a broken profile says what is wrong (%#)', (text, words) => expect(parse(text).error).toContain(words))

// Without `tools` the parent's are taken, while an empty list leaves just `report`. In `[a, B]`,
// `a` is the profile itself and `B` no valid name, so nobody is left to delegate to.
test.each([
  ['', ['read', 'grep', 'report']],
  ['tools: read, bash, read, web', ['read', 'report']],
  ['tools: ""', ['report']],
  ['tools: []\nagents: [a, B]', ['report']],
  [
    'tools: []\nagents: b',
    ['subAgent', 'messageSubAgent', 'waitSubAgents', 'stopSubAgent', 'getSubAgents', 'report'],
  ],
])('a profile with %j gets its tools from its parent', (head, tools) => {
  const parentTools = ['read', 'grep', 'askUser', 'subagent']
  // `bash` is available but not the parent's, so asking for it yields nothing.
  const plan = agentPlan(parse(file(named + head)).profile!, {
    availableTools: [...parentTools, 'bash'],
    parentTools,
    depth: 1,
  })
  expect(plan.tools).toEqual(tools)
})

test("the user's profiles replace built-in ones, and what is broken is passed over", async () => {
  const userDirectory = await mkdtemp(join(tmpdir(), 'quorvex-profiles-'))
  onTestFinished(() => rm(userDirectory, { recursive: true }))
  await writeFile(
    join(userDirectory, 'mine.md'),
    file('name: general\ndescription: d\nmodel: inherit\nthinking: extreme'),
  )
  await writeFile(join(userDirectory, 'broken.md'), '')
  // Only `a` holds up: `B` is no valid name, `c` has a blank model and `d` three entries.
  await writeFile(
    join(userDirectory, 'models.json'),
    JSON.stringify({ a: ['p', 'm'], B: ['p', 'm'], c: ['p', ' '], d: ['p', 'm', 'x'] }),
  )

  const { profiles, problems } = await loadAgentProfiles({ userDirectory })
  // `general` replaces a built-in profile instead of adding one, so this number changes with the
  // built-in folder.
  expect(profiles).toHaveLength(5)
  expect(profiles[0]).toMatchObject({
    name: 'general',
    overrides: true,
    model: undefined,
    thinking: undefined,
  })
  expect(problems).toMatchObject([{ file: join(userDirectory, 'broken.md') }])
  expect([...(await readModelAssignments(userDirectory)).keys()]).toEqual(['a'])
})
