/*
 * Runs a test runtime against a local test cloud and measures three costs of conversations, each
 * at one size and at ten times that size. The smaller run serves as the baseline, so the ratio
 * shows growth and not speed. All measurements share one signed-in client and run one after the
 * other.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { areas } from '#runtime/areas'
import type { RuntimeServices } from '#runtime/services'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { type AgentClient, agentClient } from '#tests/support/agent-client'
import { startTestCloud } from '#tools/local-cloud/testing'
import type { Comparison } from './comparison.ts'

/** Durable conversations at two sizes each: nothing may grow faster than its work. */
export async function compareConversations(): Promise<Comparison[]> {
  // Disposes in reverse order: the runtime stops first, while the cloud it talks to is still up.
  await using closing = new AsyncDisposableStack()
  process.env.QUOR_ALLOW_INSECURE_CLOUD_ORIGIN = '1'
  const cloud = closing.adopt(await startTestCloud(), started => started.stop())
  // Filled by the extra area below, which adds nothing of its own and only hands out the services;
  // it is set before `startTestRuntime` is used any further.
  let files!: RuntimeServices['files']
  const runtime = await startTestRuntime({ origin: cloud.origin, requestFetch: fetch }, [
    ...areas,
    all => (({ files } = all), {}),
  ])
  closing.defer(runtime.stop)
  const client = agentClient(runtime)
  const email = await client.signIn()

  async function bytesOfReply(words: number) {
    const chat = await client.open()
    await chat.say(`!long ${words}`)
    return chat.received.bytes
  }

  /** With the reader's share, which is the same for both. */
  async function microsecondsPerPatch(earlier: number) {
    const path = `agent/earlier-${earlier}.json`
    const messages = Array.from({ length: earlier }, (_none, index) => ({
      id: `m${index}`,
      role: index % 2 ? 'assistant' : 'user',
      content: `An earlier message, the ${index}th of this conversation.`,
    }))
    // Written straight to the file, so that 2,000 earlier messages need not be exchanged first.
    await files.upsert(path, 'application/json', Buffer.from(JSON.stringify({ messages })))
    const chat = await client.open(path)
    const reaches = (word: string) => chat.until(view => view.messages.at(-1)!.content.includes(word))
    await chat.send('!long 1600')
    await reaches('word300')
    // Counting starts at word 300 and ends at word 1,500, which keeps the opening of the
    // conversation and the start and end of the reply out of the figure.
    const [began, lines] = [process.cpuUsage(), chat.received.lines]
    await reaches('word1500')
    const { user, system } = process.cpuUsage(began)
    const patches = chat.received.lines - lines
    // Lets the reply run out, since `cpuUsage` covers the whole process and its last words would
    // be charged to the next measurement.
    await chat.until(({ running }) => !running)
    return (user + system) / patches
  }

  async function millisecondsToList(count: number) {
    const { project } = await client.ask('POST', '/api/imagine/workspace/projects', { name: `${count}` })
    const inProject = agentClient(runtime, project.id)
    await createConversations(inProject, count)
    const times = []
    for (let round = 0; round < 3; round++) {
      // signing in closes all stores, after their last copies are written
      await client.ask('POST', '/api/imagine/logout', {})
      await client.signIn(email)
      await pause(round ? 3000 : 10_000)
      const began = performance.now()
      await inProject.ask('GET', 'list')
      times.push(performance.now() - began)
    }
    // The quickest of three, as disturbances can only add time.
    return Math.min(...times)
  }

  // Ten times the work may cost at most 12 times as much. A patch is a single unit of work
  // whatever came before it, so its limit is 2.
  const rows = [
    ['Observed reply, ten times as long', 'bytes', bytesOfReply, 200, 'at most 12'],
    ['Patch after 2,000 messages against 200', 'µs', microsecondsPerPatch, 200, 'at most 2'],
    ['Opening and listing 1,000 conversations against 100', 'ms', millisecondsToList, 100, 'at most 12'],
  ] as const
  const comparisons = []
  for (const [name, unit, measure, small, goal] of rows)
    comparisons.push({ name, unit, bare: await measure(small), ours: await measure(small * 10), goal })
  return comparisons
}

async function createConversations(client: AgentClient, count: number) {
  for (let made = 0; made < count; made++) await client.ask('POST', 'create', {})
}
