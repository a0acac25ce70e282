/** The page has six connections, and a save must find one free. */
const AT_A_TIME = 3

/** The answers, in the order of the items. */
export async function fewAtATime<Item, Answer>(items: readonly Item[], ask: (item: Item) => Promise<Answer>) {
  const answers: Answer[] = []
  const waiting = items.entries()
  async function work() {
    for (const [index, item] of waiting) answers[index] = await ask(item)
  }
  await Promise.all(Array.from({ length: AT_A_TIME }, work))
  return answers
}
