import { createQueues } from '#contracts/in-turn'
import { assertWorkspaceScope, type WorkspaceScope } from '#renderer/scope'

const inTurn = createQueues()

/** All agents of a project take turns. Work that asks for a turn while it has one waits for itself. */
export function runSerialPerProject<Result>(scope: WorkspaceScope, work: () => Promise<Result>) {
  return inTurn(JSON.stringify([scope.owner, scope.project]), () => {
    assertWorkspaceScope(scope)
    return work()
  })
}
