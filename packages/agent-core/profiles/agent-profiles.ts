/*
 * Reads sub-agent profiles from markdown files, and the models chosen for them from a JSON file.
 * `loadAgentProfiles` goes through the built-in folder and then the user's, passing each file's
 * text to `parseAgentProfile`, which gives either a profile or the words for what is wrong.
 * Profiles are merged by name, with the user's winning, and problems are collected beside them.
 * `readModelAssignments` stands apart and passes over faulty entries silently.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parse } from 'yaml'
import { recordOf, trimmed, type JsonRecord } from '#contracts/json'
import { THINKING_LEVELS, type ThinkingLevel } from '#contracts/models/text-models'

/**
 * One to 64 characters. Profile names, the names in `agents` and the keys of the model file are
 * all held to it.
 */
const AGENT_NAME_PATTERN = /^[a-z][a-z\d-]{0,63}$/
const BUILTIN_AGENTS_DIR = fileURLToPath(new URL('../../../resources/builtin-agents/', import.meta.url))
const MODEL_ASSIGNMENTS_FILE = 'models.json'

/** One kind of sub-agent: a markdown file whose front matter describes it and whose body instructs it. */
export type AgentProfile = {
  name: string
  description: string
  descriptionEn?: string
  descriptionZh?: string
  instructions: string
  source: 'builtin' | 'user'
  file: string
  /** Absent: whatever its parent has. */
  tools?: string[]
  /** To whom it may delegate. */
  agents: string[]
  model?: string
  thinking?: ThinkingLevel
  /** The user's own, in place of a built-in one. */
  overrides?: true
}

export type ProfileProblem = { file: string; error: string }

/** Read anew each time, so that an edit counts at once. A broken file is a problem, never a failure. */
export async function loadAgentProfiles({ builtinDirectory = BUILTIN_AGENTS_DIR, userDirectory = '' } = {}) {
  const builtin = await loadFolder(builtinDirectory, 'builtin')
  const user = userDirectory ? await loadFolder(userDirectory, 'user') : undefined
  const all = new Map(builtin.profiles)
  // Replacing keeps one entry per name, and `overrides` marks only those that displaced a built-in
  // profile.
  for (const [name, profile] of user?.profiles ?? [])
    all.set(name, all.has(name) ? { ...profile, overrides: true } : profile)
  return {
    profiles: [...all.values()].sort((one, other) => one.name.localeCompare(other.name)),
    problems: [...builtin.problems, ...(user?.problems ?? [])],
  }
}

async function loadFolder(folder: string, source: AgentProfile['source']) {
  const profiles = new Map<string, AgentProfile>()
  const problems: ProfileProblem[] = []
  // A folder that is missing or can't be read counts as empty, not as a problem.
  const names = await readdir(folder).catch(() => [])
  for (const file of names
    .filter(name => name.endsWith('.md'))
    .sort()
    .map(name => join(folder, name))) {
    const text = await readFile(file, 'utf8').catch(() => undefined)
    const parsed = text === undefined ? refused('无法读取') : parseAgentProfile(text, source, file)
    // Within a folder the last file wins: if a.md and b.md both name themselves `x`, the sorting
    // makes b.md's profile the one that stays.
    if (parsed.profile) profiles.set(parsed.profile.name, parsed.profile)
    else problems.push({ file, error: parsed.error })
  }
  return { profiles, problems }
}

/**
 * Testing `profile` is enough to tell the two apart, and `error` is then known to be a string in
 * the failing case.
 */
type Parsed = { profile: AgentProfile; error?: undefined } | { profile: null; error: string }

const refused = (error: string): Parsed => ({ profile: null, error })

/**
 * The checks run in order and the first that fails is the one reported, so a file with several
 * faults shows them one at a time.
 */
export function parseAgentProfile(text: string, source: AgentProfile['source'], file: string): Parsed {
  // Counts bytes, not characters: most Chinese characters take three in UTF-8.
  if (Buffer.byteLength(text) > 64 * 1024) return refused('文件超过 64KB')
  // The lazy group ends at the first line that is just `---`, so later rules stay in the body.
  // "---\nname: a\n---\nWork." gives the head "name: a\n" and the body "\nWork.". Without a match
  // the head is empty and the whole text is the body, which then fails for want of a name.
  const [, head = '', body = text] = /^\uFEFF?---\r?\n(.*?)^---[ \t]*$(.*)/ms.exec(text) ?? []
  let fields: JsonRecord
  try {
    fields = recordOf(parse(head))
  } catch {
    return refused('frontmatter 不是有效的 YAML')
  }
  const [name, description, model] = [
    trimmed(fields.name),
    trimmed(fields.description),
    trimmed(fields.model),
  ]
  if (!AGENT_NAME_PATTERN.test(name)) return refused('name 只能用小写字母、数字和连字符，且以字母开头')
  if (!description) return refused('缺少 description')
  if (!body.trim()) return refused('正文为空，需要写明它的工作说明')
  // Optional fields don't make a file fail: an unknown thinking level and the model `inherit`
  // become undefined, and translated descriptions are cut at 1024 characters.
  return {
    profile: {
      name,
      description,
      descriptionEn: trimmed(fields.description_en).slice(0, 1024) || undefined,
      descriptionZh: trimmed(fields.description_zh).slice(0, 1024) || undefined,
      instructions: body.trim(),
      source,
      file,
      tools: namesIn(fields.tools),
      agents: namesIn(fields.agents)?.filter(other => other !== name && AGENT_NAME_PATTERN.test(other)) ?? [],
      model: model && model !== 'inherit' ? model : undefined,
      thinking: THINKING_LEVELS.find(level => level === trimmed(fields.thinking)),
    },
  }
}

/**
 * Takes "read, bash, read" as well as a YAML list and gives `["read", "bash"]`. Empty and absent
 * differ: "" gives [], meaning no tools, while a missing field gives undefined, meaning the
 * parent's.
 */
function namesIn(value: unknown) {
  const list = typeof value === 'string' ? value.split(',') : value
  return Array.isArray(list) ? [...new Set(list.map(trimmed).filter(Boolean))] : undefined
}

/** The model that the user has chosen for each profile, by its name. */
export async function readModelAssignments(userDirectory: string) {
  const file = join(userDirectory, MODEL_ASSIGNMENTS_FILE)
  // A missing file and broken JSON both come out as no assignments.
  const written: unknown = await readFile(file, 'utf8')
    .then(JSON.parse)
    .catch(() => undefined)
  const assignments = new Map<string, { providerId: string; modelId: string }>()
  for (const [name, pair] of Object.entries(recordOf(written)))
    if (AGENT_NAME_PATTERN.test(name) && Array.isArray(pair) && pair.length === 2 && pair.every(trimmed))
      assignments.set(name, { providerId: pair[0], modelId: pair[1] })
  return assignments
}
