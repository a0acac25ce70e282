/*
 * Hands `searchFiles` to the worker side, so that its blocking walk holds up only that thread.
 */
import { answerAsWorker } from '#runtime-core/run-worker'
import { searchFiles } from './search-files.ts'

answerAsWorker(searchFiles, '搜索未完成')
