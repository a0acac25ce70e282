/*
 * Answers the HTTP calls that price, start, follow, cancel, fetch and confirm image and video
 * generations. A body is parsed by its schema and turned into an Order by orderImage or
 * orderVideo; an estimate stops at the quote, while submit also stores a job under the caller's
 * account. Later calls find that job by its id and answer with its description or its files.
 * Commands found in the prompt, or queued in control, provoke faults along this path, and one set
 * shared by the routes remembers which of them have already happened.
 */
import { readFile } from 'node:fs/promises'
import { z } from 'zod'
import { explainUserError } from '#contracts/error-copy/error-explanation'
import { failure } from '#contracts/errors'
import type { Accounts } from '#tools/local-cloud/account/accounts'
import { commandsIn } from '#tools/local-cloud/frame/commands'
import type { Control } from '#tools/local-cloud/frame/control'
import { sendFile } from '#tools/local-cloud/frame/files'
import { type Call, readInput, type Route } from '#tools/local-cloud/frame/route'
import { refuseOnRequest } from './faults.ts'
import { imageInput, orderImage } from './image-order.ts'
import type { Job, Jobs } from './jobs.ts'
import type { Order } from './order.ts'
import type { Prices } from './prices.ts'
import { receivedOrder } from './received-order.ts'
import type { References } from './references.ts'
import { orderVideo, videoInput } from './video-order.ts'

/**
 * Merged into the image and the video schema by extend, so one parse checks both the picture or
 * clip settings and these fields.
 */
const submission = z.object({
  requestId: z.string().regex(/^[\w-]{20,100}$/),
  idempotencyKey: z.string(),
  async: z.literal(true),
  outputDirectory: z.string().min(1),
  expectedQuote: z.object({ points: z.number(), currency: z.string(), version: z.string() }).optional(),
})
const delivery = z.object({
  results: z
    .array(z.object({ id: z.string(), size: z.number(), sha256: z.string() }))
    .min(1)
    .max(32),
})

/** References may lie inside the request. */
const bodyLimit = 256 * 1024 * 1024

type Services = { accounts: Accounts; control: Control; jobs: Jobs; prices: Prices; references: References }

export function generationRoutes({ accounts, control, jobs, prices, references }: Services): Route[] {
  // Holds prompts and result ids in one set for as long as these routes live, across accounts and
  // requests.
  const alreadyTroubled = new Set<string>()
  /** Some faults happen once, so that a person can try again. */
  const firstTime = (what: string) => !alreadyTroubled.has(what) && Boolean(alreadyTroubled.add(what))

  // Quotes the same points through the same prices.quote as submit, so a client can send this
  // quote back as expectedQuote.
  function estimate({ points }: Order) {
    const quote = prices.quote(points)
    return { points: quote.points, source: 'server', quote }
  }

  // Takes an order to a stored job. Refusals come before jobs.submit, so a refused request leaves
  // no job behind and its id stays free for another try.
  async function submit(call: Call, input: z.infer<typeof submission>, order: Order) {
    const { account, request, response } = call
    const { requestId, idempotencyKey, expectedQuote } = input
    if (idempotencyKey !== requestId) throw failure('任务编号无效', 400)
    const received = await receivedOrder(input, order)
    // Nothing is awaited from here to jobs.submit. Two requests with the same id therefore can't
    // both find no job and start two; an await in between would allow that.
    const known = jobs.find(account, requestId)
    // A repeated id gets the existing job back before commands are taken, prices change or the
    // order is recorded again.
    if (known) return jobs.describe(known)

    // A command queued in control wins over one of the same name in the prompt, because it is
    // spread last.
    const commands = { ...commandsIn(order.prompt), ...control.takeCommands() }
    refuseOnRequest(commands)
    if ('signout' in commands) {
      accounts.signOut(request)
      throw failure('登录已过期，请重新登录', 401)
    }
    // The change must precede the quote, so that an expectedQuote from an earlier estimate meets
    // the new price. The prompt is the key: sending the same prompt again leaves the price as it
    // is. Prompts without the command are never remembered, since firstTime runs second.
    if ('price' in commands && firstTime(order.prompt)) prices.change()
    const quote = prices.quote(order.points)
    if (expectedQuote) prices.assertCurrent(expectedQuote, quote)

    const job = jobs.submit(account, requestId, { ...order, points: quote.points }, commands)
    control.orders.push(received)
    // The job is already stored when the connection drops, so a retry with the same requestId
    // receives it through the lookup above.
    if ('lost' in commands) return void response.destroy()
    return jobs.describe(job)
  }

  // Jobs are looked up within the caller's account. The missing command makes an existing job
  // answer 404, and an expired one answers 410 with its own error where it has one.
  function findJob({ account, params }: Call): Job {
    const job = jobs.find(account, params.id!)
    if (!job || 'missing' in (JSON.parse(job.commands) as object)) throw failure('没有找到这条生成任务', 404)
    if (job.status === 'expired') throw failure(job.error ?? '任务已过期', 410)
    return job
  }

  const show = (call: Call) => jobs.describe(findJob(call))

  return [
    {
      at: 'GET /api/imagine/error-explanation',
      answer({ account, url }) {
        const requestId = url.searchParams.get('requestId') ?? ''
        // Uses jobs.find instead of findJob, because findJob throws for an expired job and its
        // error could then not be explained here.
        const job = jobs.find(account, requestId)
        if (!job) throw failure('没有找到这条生成任务', 404)
        return {
          errorExplanation: job.error
            ? explainUserError(job.error, { requestId, generationStatus: job.status })
            : null,
        }
      },
    },
    {
      at: 'POST /api/imagine/estimate',
      answer: async ({ request }) =>
        estimate(await orderImage(await readInput(request, imageInput, bodyLimit), references)),
    },
    {
      at: 'POST /api/imagine/video/estimate',
      answer: async ({ request }) =>
        estimate(await orderVideo(await readInput(request, videoInput, bodyLimit), references)),
    },
    {
      at: 'POST /api/imagine/desktop/generate',
      async answer(call) {
        const input = await readInput(call.request, imageInput.extend(submission.shape), bodyLimit)
        return submit(call, input, await orderImage(input, references))
      },
    },
    {
      at: 'POST /api/imagine/desktop/video',
      async answer(call) {
        const input = await readInput(call.request, videoInput.extend(submission.shape), bodyLimit)
        return submit(call, input, await orderVideo(input, references))
      },
    },
    { at: 'GET /api/imagine/generation/:id', answer: show },
    { at: 'GET /api/imagine/video/:id', answer: show },
    {
      at: 'POST /api/imagine/generation/:id/cancel',
      async answer(call) {
        // The body must be an object without keys; it is checked before the job is looked up.
        await readInput(call.request, z.strictObject({}))
        return jobs.describe(jobs.cancel(findJob(call)))
      },
    },
    {
      at: 'GET /api/imagine/desktop/results/:id',
      async answer({ account, params, request, response }) {
        const result = jobs.findResult(account, params.id!)
        if (!result) throw failure('请求的内容不存在', 404)
        if (result.purgedAt) throw failure('生成文件暂存期已结束', 410)
        // Announces the full size but sends half: of 1001 bytes, 500 go out. The connection closes
        // in the write callback, after that half was handed over, so the client sees a broken
        // transfer. The next download of this result takes the normal way below.
        if ('cut' in (JSON.parse(result.commands) as object) && firstTime(result.id)) {
          response.writeHead(200, { 'content-type': result.mime, 'content-length': result.size })
          const half = (await readFile(result.file)).subarray(0, result.size >> 1)
          return void response.write(half, () => response.destroy())
        }
        await sendFile(request, response, result)
      },
    },
    {
      at: 'POST /api/imagine/desktop/tasks/:id/delivered',
      async answer(call) {
        const { results } = await readInput(call.request, delivery)
        const job = findJob(call)
        if (job.purgedAt || job.status !== 'succeeded') throw failure('这条任务不再等待保存确认', 410)
        const made = jobs.resultsOf(job)
        // Each file made needs a reported one with the same id, size and hash.
        const arrived = made.every(({ id, size, sha256 }) =>
          results.some(result => result.id === id && result.size === size && result.sha256 === sha256),
        )
        // The count catches surplus entries: with two files made, three reports are refused even
        // if both files are among them.
        if (!arrived || results.length !== made.length) throw failure('保存的文件与生成原件不一致', 422)
        jobs.markDelivered(job)
        return { requestId: job.id, delivered: true }
      },
    },
  ]
}
