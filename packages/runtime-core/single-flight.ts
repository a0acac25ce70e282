/** One piece of work for each key at a time; whoever comes later shares it. */
export class SingleFlight<Result, Key = string> {
  #running = new Map<Key, Promise<Result>>()

  get(key: Key) {
    return this.#running.get(key)
  }

  keys() {
    return [...this.#running.keys()]
  }

  run(key: Key, work: () => Promise<Result>) {
    const running = this.#running.get(key)
    if (running) return running
    const started = work().finally(() => this.#running.delete(key))
    this.#running.set(key, started)
    return started
  }

  /** Waits until all work has ended, well or badly. */
  async settled() {
    await Promise.allSettled(this.#running.values())
  }
}
