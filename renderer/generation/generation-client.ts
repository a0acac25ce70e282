import { inject } from 'vue'
import { generationJobsApi, imageGenerationApi, videoGenerationApi } from '#contracts/api/generation'
import { failure } from '#contracts/errors'
import type { GenerationEstimate } from '#contracts/generation/generation-records'
import type { MediaModel } from '#contracts/models/media-models'
import { msg } from '#contracts/i18n/message'
import type { WorkspaceFileClient } from '#renderer/files'
import { loadMediaModels, getModels, type ListedTextModel } from '#renderer/models'
import { ask as askServer } from '#renderer/requests'
import { assertWorkspaceScope, workInScope } from '#renderer/scope'
import type { GenerationFailure } from './generation-failures.ts'
import type {
  FollowedRequest,
  GenerationOutput,
  ImageRequest,
  OrderedRequest,
  VideoRequest,
} from './generation-requests.ts'
import { prepareImageOrder } from './prepare-image-order.ts'
import { fitOf } from './image-references.ts'
import { createJobRunner, patiently, type Ask, type Collect } from './run-job.ts'
import { saveGenerationOutput } from './save-result.ts'
import { generateText, type NodeTextRequest } from './text/generate-text.ts'
import { prepareVideoOrder } from './video-order.ts'

/**
 * Orders images and videos and waits for them. The jobs live in the main process: a page that reloads resumes them by
 * their request id, which it stores before the order goes out.
 */
export type GenerationClient = {
  /** Text models. */
  getModels(): Promise<ListedTextModel[]>
  /** One turn of a text model for a node, with the node's own tools. */
  generate(request: NodeTextRequest): Promise<{ text: string }>
  getMediaModels(force?: boolean, options?: { stale?: boolean }): Promise<MediaModel[]>
  estimateImage(request: ImageRequest, signal?: AbortSignal): Promise<GenerationEstimate>
  generateImage(request: ImageRequest, signal?: AbortSignal): Promise<GenerationOutput[]>
  resumeImage(requestId: string, request: FollowedRequest, signal?: AbortSignal): Promise<GenerationOutput[]>
  /** The request id of the job that fills a folder, or "". */
  findImageTask(outputDirectory: string, signal?: AbortSignal): Promise<string>
  estimateVideo(request: VideoRequest, signal?: AbortSignal): Promise<GenerationEstimate>
  generateVideo(request: VideoRequest, signal?: AbortSignal): Promise<GenerationOutput[]>
  resumeVideo(requestId: string, request: FollowedRequest, signal?: AbortSignal): Promise<GenerationOutput[]>
  findVideoTask(outputDirectory: string, signal?: AbortSignal): Promise<string>
}

/** The client of one component, for the project that the page shows now. */
export const useGenerationClient = () =>
  createGenerationClient(inject<(() => WorkspaceFileClient) | undefined>('workspaceFiles', undefined))

export function createGenerationClient(workspaceFiles?: () => WorkspaceFileClient): GenerationClient {
  const work = workInScope()
  const ask: Ask = (endpoint, input, options) => {
    const failed = (status: number) =>
      endpoint.method === 'POST' ? msg`模型请求失败（${status}）` : msg`任务状态读取失败（${status}）`
    return askServer(endpoint, input, { ...options, work, failed })
  }

  function files() {
    if (!workspaceFiles) throw failure('当前画布未提供工作区文件能力')
    return workspaceFiles()
  }

  const collectImages: Collect = async ({ request, signal }, { images = [] }) => {
    const results = images.filter(({ url }) => url)
    if (!results.length) throw failure('生成服务没有返回图片', 502)
    request.onStatus?.('saving', null, '')
    const outputs: GenerationOutput[] = []
    for (const [index, { url, mime = 'image/png', path }] of results.entries()) {
      const folder = request.outputDirectories?.[index] ?? request.outputDirectory
      const saved = path ?? (await saveGenerationOutput(files(), { url: url!, mime, folder }, signal))
      outputs.push({ path: saved, mimeType: mime, mediaType: 'image' })
    }
    signal?.throwIfAborted()
    return outputs
  }

  const collectVideo: Collect = async (run, { video }) => {
    if (!video?.url) throw failure('生成服务没有返回视频', 502)
    run.request.onStatus?.('saving', null, '')
    const { requestId: id, signal } = run
    const restore = async () => (await ask(generationJobsApi.restore, { id }, { signal })).path
    const path = video.metadata?.workspacePath || (await patiently(run, [422], restore))
    const { mime = 'video/mp4', downloadSource } = video
    return [{ path, mimeType: mime, mediaType: 'video', downloadSource }]
  }

  const { order, resume } = createJobRunner(ask, { image: collectImages, video: collectVideo })

  async function videoOrder(request: VideoRequest, signal?: AbortSignal) {
    const { providerId, modelId } = request
    const models = await loadMediaModels()
    const model = models.find(entry => entry.providerId === providerId && entry.modelId === modelId)
    return prepareVideoOrder(request, async (path, kind) => {
      const fit = kind === 'image' ? fitOf(model?.referenceInputs?.image) : undefined
      return (await ask(generationJobsApi.referenceUrl, { path, fit }, { signal })).url
    })
  }

  /** What only an order has, beside what its estimate has too. */
  const orderDetails = ({ expectedQuote, referenceHistory, outputDirectory, directory }: OrderedRequest) => ({
    expectedQuote,
    referenceHistory,
    outputDirectory: outputDirectory || (directory ? `${directory}/assets` : 'assets'),
  })

  const findTask =
    ({ find }: typeof imageGenerationApi | typeof videoGenerationApi) =>
    async (outputDirectory: string, signal?: AbortSignal) => {
      const { task } = await ask(find, { outputDirectory }, { signal })
      if (task === null) return ''
      if (task?.requestId) return task.requestId
      throw failure('原任务查询未返回完整信息，请稍后继续取回。', 502)
    }

  return {
    getModels,
    generate: request => generateText(request, work),
    async getMediaModels(force, options) {
      assertWorkspaceScope(work.scope)
      return loadMediaModels(force, options)
    },

    estimateImage: (request, signal) =>
      priced(async () =>
        ask(imageGenerationApi.estimate, await prepareImageOrder(request, files(), signal), { signal }),
      ),
    async generateImage(request, signal) {
      const body = await prepareImageOrder(request, files(), signal)
      return order('image', { ...orderDetails(request), ...body }, request, signal)
    },
    async resumeImage(requestId, request, signal) {
      files()
      return resume('image', requestId, request, signal)
    },
    findImageTask: findTask(imageGenerationApi),

    estimateVideo: (request, signal) =>
      priced(async () => {
        const order = { freshQuote: request.freshQuote || undefined, ...(await videoOrder(request, signal)) }
        return ask(videoGenerationApi.estimate, order, { signal })
      }),
    async generateVideo(request, signal) {
      files()
      const body = await videoOrder(request, signal)
      return order('video', { ...orderDetails(request), ...body }, request, signal)
    },
    resumeVideo: (requestId, request, signal) => resume('video', requestId, request, signal),
    findVideoTask: findTask(videoGenerationApi),
  }
}

/** Without a price there is nothing to say of why: the user tries again. */
async function priced(estimate: () => Promise<GenerationEstimate>): Promise<GenerationEstimate> {
  try {
    return await estimate()
  } catch (error) {
    const { name, status = 0 } = error as GenerationFailure
    if (name === 'AbortError' || (status >= 400 && status < 500 && status !== 408)) throw error
    throw failure('预计积分暂不可用，请稍后重试', 503, { cause: error })
  }
}
