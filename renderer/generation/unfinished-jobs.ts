import { generationJobsApi, videoGenerationApi } from '#contracts/api/generation'
import { projectsApi, type UnfinishedJob } from '#contracts/api/projects'
import { failure } from '#contracts/errors'
import { hasEnded, isGivenUp } from '#contracts/generation/generation-rules'
import { msg } from '#contracts/i18n/message'
import { translateUi } from '#renderer/i18n'
import { ask } from '#renderer/requests'

export type { UnfinishedJob }

/** What a project still has made. */
export const unfinishedJobs = async (project: string) =>
  (await ask(projectsApi.unfinished, { id: project })).jobs

/** How a video's job stands, and what is kept back for it. */
export const readVideoJob = (requestId: string) => ask(videoGenerationApi.job, { id: requestId })

/** What it means for them that their nodes are about to go. Each may begin while the user reads this. */
export const unfinishedNote = ({ length }: readonly UnfinishedJob[]) =>
  length ? translateUi(msg`还有 ${length} 个生成没有完成，会一起取消；已经开始的仍会扣费。`) : ''

/** Fails while one may still go on. What has been made by now is paid for, and is saved. */
export async function cancelJobs(jobs: readonly Pick<UnfinishedJob, 'requestId'>[]) {
  const left = await Promise.all(
    jobs.map(({ requestId }) => ask(generationJobsApi.cancel, { id: requestId })),
  )
  if (!left.every(job => hasEnded(job) || isGivenUp(job) || job.status === 'saving')) throw stillWorking()
}

export const stillWorking = () =>
  failure('节点正在处理任务，请等它完成；也可以先取消，但已经开始的生成仍会扣费。', 409)
