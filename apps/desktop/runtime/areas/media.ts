import type { ServerResponse } from 'node:http'
import { ffmpegApi } from '#contracts/api/ffmpeg'
import { failure } from '#contracts/errors'
import { isLastEvent, type FfmpegStreamEvent } from '#contracts/media/ffmpeg'
import { untilAborted } from '#contracts/until-aborted'
import { FFMPEG_LIMITS } from '#media-core/ffmpeg/ffmpeg-limits'
import { type FfmpegRequest, readFfmpegRequest } from '#media-core/ffmpeg/ffmpeg-request'
import { runFfmpegTask } from '#media-core/ffmpeg/ffmpeg-task'
import { incomingRequestSignal } from '#runtime-core/http/http-incoming-requests'
import { projectNow } from '#runtime-core/http/request-project'
import { withRequestSignal } from '#runtime-core/http/request-signal'
import type { Area } from '#runtime-core/http/routes'
import { assertWorkspaceRequest } from '#runtime-core/http/workspace-request'
import { passedOn } from '#runtime/api-routes'
import { type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'
import { workspaceOwner } from '#runtime/workspace-owner'

/** ffmpeg for the page's media nodes: one request is one run, and its reply tells what the run does. */
export function createMediaArea({ cloud, files, media }: RuntimeServices): Area {
  /** The running tasks, by whose they are. */
  const tasks = new Map<string, { cancel(): Promise<void> }>()

  async function execute(call: RouteCall) {
    const { request, response, helpers } = call
    assertWorkspaceRequest(request, helpers)
    let task: FfmpegRequest
    let key: string
    try {
      task = readFfmpegRequest(await helpers.readJson(request, FFMPEG_LIMITS.requestBytes))
      const project = projectNow()
      assertOwnDirectory(task.directory, workspaceOwner(cloud), project)
      key = [project, task.requestId].join('\0')
      const { method } = task.operation
      if (method === 'cancel') await tasks.get(key)?.cancel()
      if (method === 'cancel' || method === 'prepare') return { code: 200, message: '', data: null }
      if (tasks.has(key)) throw failure('FFmpeg 请求已在执行', 409)
      if (tasks.size >= FFMPEG_LIMITS.maxConcurrentTasks)
        throw failure('当前 FFmpeg 任务较多，请稍后再试', 429)
    } catch (error) {
      return refuse(response, error)
    }

    const controller = new AbortController()
    const ended = Promise.withResolvers<void>()
    const running = {
      /** Answers once nothing runs any more: the page then removes what is left, and begins the next task. */
      cancel() {
        controller.abort()
        return ended.promise
      },
    }
    tasks.set(key, running)
    const free = () => tasks.get(key) === running && tasks.delete(key)
    const stream = openEventStream(response)
    const emit = (event: FfmpegStreamEvent) => {
      // whoever hears of the end may begin the next task at once, while this one's folder is still being removed
      if (isLastEvent(event)) free()
      stream.send(event)
    }
    try {
      const server = incomingRequestSignal(request, controller.signal)
      await withRequestSignal(request, response, server, async signal => {
        await untilAborted(media.ensureTools(), signal)
        await runFfmpegTask({ workspaceFiles: files, request: task, signal, emit })
      })
    } catch (error) {
      emit({ event: 'error', args: [errorRecord(error)] })
    } finally {
      free()
      stream.end()
      ended.resolve()
    }
  }

  return { handle: routeTable(passedOn(ffmpegApi, execute)) }
}

/** A page that still shows another account or project must not change this one's files. */
function assertOwnDirectory(directory: string, owner: string, project: string) {
  const name = directory.replace(/^quorvex:/, '')
  if (name !== owner && name !== `${owner}:${project}`) throw failure('工作区不属于当前账号', 403)
}

/** The page's proxy reads refusals in the same form as its other replies, and words them itself. */
function refuse(response: ServerResponse, error: unknown) {
  const { status = 400, message = 'FFmpeg 请求无效' } = error as { status?: number; message?: string }
  const body = JSON.stringify({ ok: false, code: status, message })
  response
    .writeHead(status, {
      'content-type': 'application/json; charset=utf-8',
      'cache-control': 'no-store',
      'content-length': Buffer.byteLength(body),
    })
    .end(body)
}

function openEventStream(response: ServerResponse) {
  response.writeHead(200, {
    'content-type': 'text/event-stream; charset=utf-8',
    'cache-control': 'no-cache, no-transform',
    connection: 'keep-alive',
    'x-accel-buffering': 'no',
  })
  response.flushHeaders()
  const write = (text: string) => {
    if (!response.destroyed) response.write(`${text}\n\n`)
  }
  const keepAlive = setInterval(write, 1000, ': keepalive')
  return {
    send: (event: FfmpegStreamEvent) => write(`data: ${JSON.stringify(event)}`),
    end() {
      clearInterval(keepAlive)
      response.end()
    },
  }
}

function errorRecord(error: unknown) {
  if (!(error instanceof Error)) return { name: 'Error', message: String(error ?? 'FFmpeg 执行失败') }
  const { name, message } = error
  const { code } = error as { code?: string }
  return { name, message, ...(code ? { code } : {}) }
}
