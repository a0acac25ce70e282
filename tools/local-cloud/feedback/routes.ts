/*
 * Turns HTTP requests about announcements and feedback threads into calls on the `Feedback` object
 * it is given. The announcements route is open to strangers; on the others the caller's `account`
 * goes along as the first argument of each call. Bodies are checked against a zod schema before
 * `feedback` sees them, and returned values go out as JSON. Only the attachment route writes its
 * own response.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { readInput, type Route } from '#tools/local-cloud/frame/route'
import { announcements } from './announcements.ts'
import type { Feedback } from './feedback.ts'

/**
 * This is 4 MiB of decoded image. Base64 turns each 3 bytes into 4 characters, so `data` may hold
 * ceil(4194304 / 3) * 4 = 5592408 characters.
 */
const imageBytes = 4 * 1024 * 1024
const newThread = z.object({
  title: z.string().min(1).max(120),
  body: z.string().min(1).max(8000),
  category: z.enum(['bug', 'feature', 'question']),
  context: z.object({ appVersion: z.string(), platform: z.string(), os: z.string(), locale: z.string() }),
  attachments: z
    .array(
      z.object({
        name: z.string(),
        mime: z.enum(['image/png', 'image/jpeg', 'image/webp', 'image/gif']),
        data: z.base64().max(Math.ceil(imageBytes / 3) * 4),
      }),
    )
    .max(4),
})

export function feedbackRoutes(feedback: Feedback): Route[] {
  return [
    {
      at: 'GET /api/imagine/announcements',
      open: true,
      answer: ({ url }) => ({ items: announcements(url.searchParams.get('lang') ?? '') }),
    },
    {
      at: 'GET /api/imagine/feedback',
      answer({ account, url }) {
        const status = url.searchParams.get('status') ?? ''
        // A request without `status` arrives here as an empty string and is refused too, so the
        // query must name one of the two.
        if (!['all', 'open'].includes(status)) throw failure('请求内容无法识别', 400)
        return feedback.list(account, status)
      },
    },
    {
      at: 'POST /api/imagine/feedback',
      // Four full attachments take 22369632 characters. The limit of 6 * 4 MiB = 25165824 bytes
      // leaves room for the text around them, where the default of 1 MiB would refuse even one
      // large image.
      answer: async ({ account, request }) =>
        feedback.create(account, await readInput(request, newThread, 6 * imageBytes)),
    },
    {
      at: 'GET /api/imagine/feedback/:id',
      answer: ({ account, params }) => feedback.open(account, params.id!),
    },
    {
      at: 'DELETE /api/imagine/feedback/:id',
      answer({ account, params }) {
        feedback.remove(account, params.id!)
        // An explicit value is needed, because the server takes `undefined` to mean that the
        // response was already written.
        return { ok: true }
      },
    },
    {
      at: 'POST /api/imagine/feedback/:id/status',
      async answer({ account, params, request }) {
        const { status } = await readInput(request, z.object({ status: z.enum(['open', 'closed']) }))
        return feedback.setStatus(account, params.id!, status)
      },
    },
    {
      at: 'POST /api/imagine/feedback/:id/comments',
      async answer({ account, params, request }) {
        const { body } = await readInput(request, z.object({ body: z.string().min(1).max(4000) }))
        return feedback.reply(account, params.id!, body)
      },
    },
    {
      at: 'GET /api/imagine/feedback/:id/attachments/:file',
      answer({ account, params, response }) {
        const { mime, bytes } = feedback.attachment(account, params.id!, params.file!)
        // Nothing is returned, so the server adds no JSON after these bytes.
        response.writeHead(200, { 'content-type': mime, 'content-length': bytes.length }).end(bytes)
      },
    },
  ]
}
