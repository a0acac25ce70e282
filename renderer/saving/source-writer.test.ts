/*
 * Runs the writer against a store held in a variable, which answers 409 when the revision it is
 * given isn't its own. One test goes through chosen cases, the other through every sequence of
 * seven request outcomes; in both, a text that somebody else stored must survive.
 */
import { expect, test } from 'vitest'
import { failure, statusOf } from '#contracts/errors'
import { createSourceWriter } from './source-writer.ts'

test('only what others have written is a conflict', async () => {
  let stored = { text: 'one', revision: '1' }
  let answers = true
  const store = (text: string) => (stored = { text, revision: `${+stored.revision + 1}` })
  const write = createSourceWriter(
    async (text, known: typeof stored) => {
      if (known.revision !== stored.revision) throw failure('changed', 409)
      store(text)
      if (!answers) throw new TypeError('Failed to fetch')
      return stored
    },
    async () => stored,
  )
  const known = stored
  answers = false
  await expect(write('two', known)).rejects.toThrow('fetch')
  answers = true
  // The lost answer left 'two' stored as revision 2, so revision 1 gets a 409; the read then finds
  // a text sent from here, and the second try makes revision 3.
  expect(await write('three', known)).toEqual({ text: 'three', revision: '3' })
  store('four')
  expect(await write('four', { text: 'three', revision: '3' })).toMatchObject({ text: 'four' })
  const seen = store('theirs')
  await expect(write('mine', known)).rejects.toThrow('changed')
  expect(stored).toBe(seen)
})

test('lost answers and failed reads, in whatever order they come, neither pass for a conflict nor hide one', async () => {
  // The base-3 digits of a course are the fates, lowest first: 5 gives 2, 1, then zeros, so the
  // first answer is lost and the second request never arrives.
  for (let course = 0; course < 3 ** 7; course++) {
    let stored = { text: 'start', revision: '' }
    let [rest, edits] = [course, 0]
    /** Each request is lost on its way there, or on its way back, or comes through. */
    const fate = () => {
      const next = rest % 3
      rest = Math.floor(rest / 3)
      return next
    }
    const write = createSourceWriter(
      async (text, known: typeof stored) => {
        const way = fate()
        if (way === 1) throw new TypeError('Failed to fetch')
        if (known.revision !== stored.revision) throw failure('changed', 409)
        stored = { text, revision: text }
        if (way === 2) throw new TypeError('Failed to fetch')
        return stored
      },
      async () => (fate() ? Promise.reject(failure('busy', 503)) : stored),
    )
    let known = stored
    const save = () =>
      write(`edit ${++edits}`, known).then(
        now => (known = now) && 'saved',
        error => `${statusOf(error)}`,
      )
    for (let round = 0; round < 4; round++) expect(await save(), `course ${course}`).not.toBe('409')
    stored = { text: 'theirs', revision: 'other' }
    // Ends because later requests all come through once the digits are used up; 'saved' stops it
    // too, so a hidden conflict fails the check below.
    while (!['409', 'saved'].includes(await save()));
    expect(stored.text, `course ${course}`).toBe('theirs')
  }
})
