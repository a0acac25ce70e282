import { ref, shallowRef, watch } from 'vue'
import type { GenerationJob } from '#contracts/generation/generation-records'
import { historyPrompt } from '#contracts/generation/reference-history'
import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import { isPlainWorkspacePath, msg, previewUrl, requestJson, translateMessage } from '#renderer/shell'
import type { Session } from '#renderer/studio/session/use-session'

export type Character = {
  id: string
  name: string
  projectId: string
  projectName?: string
  description?: string
  createdAt?: string
  updatedAt?: string
  images?: { path?: string }[]
}

type LatestResult = { id: string; picture: string; prompt: string; isVideo: boolean }

/** What else the user has made: characters of all projects, and the latest results. What can't be read stays out. */
export function useLatestWork(session: Session) {
  const characters = shallowRef<Character[]>([])
  const results = shallowRef<LatestResult[]>([])
  const broken = ref(new Set<string>())

  watch(
    () => session.owner,
    async () => {
      characters.value = []
      results.value = []
      const [library, history] = await Promise.all([
        readQuietly('/api/imagine/workspace/characters'),
        session.signedIn ? readQuietly('/api/imagine/history?limit=14&page=1&view=list') : undefined,
      ])
      characters.value = newestFirst(items<Character>(library))
      results.value = items<GenerationJob>(history).flatMap(latestResult)
    },
    { immediate: true },
  )

  return { characters, results, broken }
}

const readQuietly = (address: string) => requestJson(address).catch(() => undefined)

const items = <Item>(body?: { items?: unknown }) => (Array.isArray(body?.items) ? (body.items as Item[]) : [])

const changed = ({ updatedAt, createdAt }: Character) => Date.parse(updatedAt || createdAt || '') || 0
const newestFirst = (all: Character[]) => all.toSorted((a, b) => changed(b) - changed(a))

function latestResult(job: GenerationJob): LatestResult[] {
  const picture = job.video?.thumbnailUrl || job.images?.[0]?.thumbnailUrl
  if (job.status !== 'succeeded' || !picture) return []
  const history = job.referenceHistory ?? job.parameters?.referenceHistory
  const prompt = historyPrompt(job.prompt ?? '', history, index => translateMessage(msg`参考素材 ${index}`))
  const isVideo = Boolean(job.video) || job.kind === 'video'
  return [{ id: String(job.requestId || job.id), picture, prompt, isVideo }]
}

/** Small, for a round frame. */
export function characterPicture({ projectId, images }: Character) {
  const path = images?.find(image => image.path)?.path
  if (!path || !isPlainWorkspacePath(path)) return path
  return previewUrl(`${WORKSPACE_FILE_ROUTE}?${new URLSearchParams({ project: projectId, path })}`, 320)
}
