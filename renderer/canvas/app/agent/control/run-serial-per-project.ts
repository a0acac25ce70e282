import { assertWorkspaceScope, type WorkspaceScope } from '#renderer/shell'

const tails = new Map<string, Promise<unknown>>()

/** All agents of a project take turns. Work that asks for a turn while it has one waits for itself. */
export function runSerialPerProject<Result>(scope: WorkspaceScope, work: () => Promise<Result>) {
  const key = JSON.stringify([scope.owner, scope.project])
  const outcome = (tails.get(key) ?? Promise.resolve()).then(() => {
    assertWorkspaceScope(scope)
    return work()
  })
  const forget = () => tails.get(key) === tail && tails.delete(key)
  const tail: Promise<unknown> = outcome.then(forget, forget)
  tails.set(key, tail)
  return outcome
}
