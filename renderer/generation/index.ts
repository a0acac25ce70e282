/** Orders for pictures, films and texts. */

export { type GenerationClient, useGenerationClient } from './generation-client.ts'
export { type GenerationFailure, generationPendingError } from './generation-failures.ts'
export type { FollowedRequest, GenerationOutput, ImageRequest, VideoRequest } from './generation-requests.ts'
export { isSizeAllowed } from './image-size.ts'
export {
  cancelJobs,
  readVideoJob,
  stillWorking,
  unfinishedJobs,
  unfinishedNote,
  type UnfinishedJob,
} from './unfinished-jobs.ts'
export type { NodeTextEvent, NodeTextRequest, NodeTextTool } from './text/generate-text.ts'
