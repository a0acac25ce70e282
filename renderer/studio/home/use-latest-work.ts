/*
 * Gathers the characters and the latest finished results for display beside the projects. Two
 * watchers fill the lists independently: characters follow the account, results also follow the
 * project that is shown. Both empty their list before reading, so nothing of the last account or
 * project stays in sight meanwhile.
 */
import { ref, shallowRef, watch } from 'vue'
import { historyApi } from '#contracts/api/history'
import type { GenerationJob } from '#contracts/generation/generation-records'
import { historyPrompt } from '#contracts/generation/reference-history'
import { msg } from '#contracts/i18n/message'
import {
  characterImageUrl,
  fetchWorkspaceCharacters,
  onCharacterChange,
  type Character,
} from '#renderer/characters'
import { translateMessage } from '#renderer/i18n'
import { untilNextRun } from '#renderer/kit'
import { ask } from '#renderer/requests'
import type { Session } from '#renderer/studio/session/use-session'
import { shownProject } from './projects.ts'
import type { Projects } from './use-projects.ts'

const LATEST_RESULTS = { limit: 14, page: 1, view: 'list' } as const

type LatestResult = { id: string; picture: string; prompt: string; isVideo: boolean }

/** What else the user has made: characters of all projects, and the latest results. What can't be read stays out. */
export function useLatestWork(session: Session, projects: Projects) {
  const characters = shallowRef<Character[]>([])
  const results = shallowRef<LatestResult[]>([])
  const broken = ref(new Set<string>())

  const readCharacters = async () => (characters.value = await fetchWorkspaceCharacters().catch(() => []))
  onCharacterChange(readCharacters)
  watch(
    () => session.owner,
    () => {
      characters.value = []
      void readCharacters()
    },
    { immediate: true },
  )
  // The shown project depends on the list, so the results are read again when loading it changes
  // the answer, for example from the default project to the one used last.
  watch(
    [() => session.owner, () => shownProject(session.project, projects.list)],
    async ([, project]) => {
      const signal = untilNextRun()
      results.value = []
      if (!session.signedIn) return
      const options = { query: { project }, signal }
      const history = await ask(historyApi.list, LATEST_RESULTS, options).catch(() => undefined)
      // An answer that comes after the signal was aborted must not overwrite what a later run has
      // found.
      if (history && !signal.aborted) results.value = history.items.flatMap(latestResult)
    },
    { immediate: true },
  )

  return { characters, results, broken }
}

/**
 * Gives one result or none, so that flatMap drops jobs that haven't succeeded or have no
 * thumbnail.
 */
function latestResult(job: GenerationJob): LatestResult[] {
  // A video's thumbnail goes before that of the first image.
  const picture = job.video?.thumbnailUrl || job.images?.[0]?.thumbnailUrl
  if (job.status !== 'succeeded' || !picture) return []
  const history = job.referenceHistory ?? job.parameters?.referenceHistory
  const prompt = historyPrompt(job.prompt ?? '', history, index => translateMessage(msg`参考素材 ${index}`))
  const isVideo = Boolean(job.video) || job.kind === 'video'
  return [{ id: String(job.requestId || job.id), picture, prompt, isVideo }]
}

/** Small, for a round frame. */
export function characterPicture(character: Character) {
  // Without an image the picture is undefined.
  const [image] = character.images
  return image && characterImageUrl(character, image.path, 320)
}
