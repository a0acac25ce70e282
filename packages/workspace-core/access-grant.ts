import { AsyncLocalStorage } from 'node:async_hooks'

/** Opens files that are closed to all others to one piece of work, and closes them when that work has ended. */
export class AccessGrant {
  #grants = new AsyncLocalStorage<{ active: boolean }>()

  granted() {
    return this.#grants.getStore()?.active ?? false
  }

  async run<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    const grant = { active: true }
    try {
      return await this.#grants.run(grant, work)
    } finally {
      grant.active = false
    }
  }
}
