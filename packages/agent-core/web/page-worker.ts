/*
 * Extracts a page in a worker, away from the calling thread.
 */
import { answerAsWorker } from '#runtime-core/run-worker'
import { extractWebPage } from './extract-web-page.ts'

answerAsWorker(
  ({ html, url }: { html: string; url: string }) => extractWebPage(html, url),
  '网页正文解析失败',
)
