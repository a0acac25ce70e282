import { hash } from 'node:crypto'
import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { background } from '#agent-core/durable/reading'
import { lineage, stopConversation } from '#agent-core/durable/stopping'
import { failure } from '#contracts/errors'
import { mapAsync } from '#contracts/sequential'
import { projectNow } from '#runtime-core/http/request-project'
import { LOCAL_USER } from '#runtime-core/local-user'
import { failuresOf, throwFailures } from '#runtime-core/settle'
import type { DurableAgentOptions } from './durable-options.ts'
import { closeScope, openScope } from './open-scope.ts'
import type { ScopeName, ScopeRuntime } from './scope-runtime.ts'

const NOT_CLOSED = 'Agent 运行时关闭未完成'

/** The open stores, one for each account and project, and their end with the account, the project or the app. */
export function createScopes(options: DurableAgentOptions, currentVersion: () => number) {
  const { directory, identity, canvasControl } = options
  const open = new Map<string, ScopeRuntime>()
  const openings = new Map<ScopeName, Promise<ScopeRuntime>>()
  const retirements = new Map<ScopeName, Promise<void>>()
  /** A store that couldn't be closed is never opened a second time beside itself. */
  const closeFailures = new Map<ScopeName, unknown>()
  const closingProjects = new Set<string>()
  let exiting = false

  const isStale = ({ account, accountVersion }: ScopeName) =>
    account !== identity() || accountVersion !== currentVersion()
  const where = <Value>(map: Map<ScopeName, Value>, test: (name: ScopeName) => boolean) =>
    [...map].flatMap(([name, value]) => (test(name) ? [value] : []))

  /** The scope of the running request. */
  function nameNow(): ScopeName {
    const [account, project] = [identity(), projectNow()]
    const key = hash('sha256', JSON.stringify([LOCAL_USER, account, project]))
    return { key, account, project, accountVersion: currentVersion() }
  }

  function assertCurrent(name: ScopeName) {
    if (exiting || isStale(name)) throw failure('账号已切换，原任务已停止', 403)
    if (closingProjects.has(name.project)) throw failure('项目正在关闭', 409)
  }

  /** For requests, which are told of the app's end in words of its own. */
  function assertUsable(name: ScopeName) {
    if (exiting) throw failure('应用正在退出', 503)
    assertCurrent(name)
  }

  async function runtimeOf(name: ScopeName): Promise<ScopeRuntime> {
    const same = (other: ScopeName) => other.key === name.key
    // the store's last runtime goes first: the two never use it at once
    for (;;) {
      if (!name.account) throw failure('请先登录', 401)
      if (isStale(name)) throw failure('会话已切换，请重试', 409)
      assertUsable(name)
      const [cause] = where(closeFailures, same)
      if (cause) throw failure('原对话运行环境未能完成关闭，请重新打开软件后重试', 503, { cause })
      const known = open.get(name.key)
      if (known && !isStale(known)) return known
      if (known) void retire(known, true).catch(() => {}) // its failure is found above, next time round
      const [opening] = where(openings, other => same(other) && !isStale(other))
      if (opening) return opening
      const before = [...where(retirements, same), ...where(openings, same)]
      if (!before.length) return begin(name)
      await Promise.allSettled(before)
    }
  }

  function begin(name: ScopeName) {
    const opening = openScope(options, name, {
      assertCurrent: () => assertCurrent(name),
      onCloseFailure: error => closeFailures.set(name, error),
    })
      .then(runtime => {
        open.set(name.key, runtime)
        // a storage error closes the store by itself; the next request opens it again
        void runtime.host.harness.closed.then(({ kind }) => {
          if (kind === 'failed') retire(runtime, false).catch(() => closeFailures.delete(runtime))
        })
        return runtime
      })
      .finally(() => openings.delete(name))
    openings.set(name, opening)
    return opening
  }

  function retire(runtime: ScopeRuntime, stopWork: boolean) {
    if (open.get(runtime.key) !== runtime) return retirements.get(runtime) ?? Promise.resolve()
    open.delete(runtime.key)
    canvasControl.disconnect(runtime.key, runtime.accountVersion)
    const retirement = (async () => {
      const failures = stopWork ? await failuresOf([stopAllWork(runtime)]) : []
      throwFailures([...failures, ...(await failuresOf([closeScope(runtime)]))], NOT_CLOSED)
    })()
      .catch(error => {
        closeFailures.set(runtime, error)
        throw error
      })
      .finally(() => retirements.delete(runtime))
    retirements.set(runtime, retirement)
    return retirement
  }

  async function retireAll(test: (name: ScopeName) => boolean, stopWork: boolean) {
    await Promise.allSettled(where(openings, test))
    await Promise.allSettled([
      ...[...open.values()].filter(test).map(runtime => retire(runtime, stopWork)),
      ...where(retirements, test),
    ])
    throwFailures(where(closeFailures, test), NOT_CLOSED)
  }

  return {
    nameNow,
    assertUsable,
    runtimeOf,
    accountChanged: () => retireAll(isStale, true),
    prepareProjectRemoval(project: string) {
      closingProjects.add(project)
      return retireAll(name => name.project === project, true)
    },
    cancelProjectRemoval: (project: string) => void closingProjects.delete(project),
    async finishProjectRemoval(project: string) {
      await removeStores(directory, project).finally(() => closingProjects.delete(project))
    },
    /** What runs stays in its store; the next opening stops it. */
    close() {
      exiting = true
      return retireAll(() => true, false)
    },
  }
}

async function stopAllWork({ host }: ScopeRuntime) {
  const { tasks } = await host.harness.inspect(background)
  const roots = await mapAsync(tasks, async ({ record }) =>
    (await lineage(host, record.conversationId)).at(-1)!,
  )
  throwFailures(await failuresOf([...new Set(roots)].map(id => stopConversation(host, id))), NOT_CLOSED)
}

/** Of every account. A store's name tells nothing; the note beside it does. */
async function removeStores(directory: string, project: string) {
  for (const note of await readdir(directory).catch(() => [])) {
    const [, key] = /^([\da-f]{64})\.scope\.json$/.exec(note) ?? []
    const scope =
      key &&
      (await readFile(join(directory, note), 'utf8')
        .then(JSON.parse)
        .catch(() => undefined))
    if (scope?.userId !== LOCAL_USER || scope.project !== project) continue
    // also what was set aside because it was damaged
    const own = (await readdir(directory)).filter(name => name.startsWith(`${key}.`) && name !== note)
    for (const name of [...own, note]) await rm(join(directory, name), { recursive: true, force: true })
  }
}
