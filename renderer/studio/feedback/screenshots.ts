/*
 * Turns picked files into the screenshots of a feedback draft, checking number, type and size
 * before a file is read. A refusal is returned beside the accepted pictures, so one unfit file
 * doesn't lose the others.
 */
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { readDataUrl } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import type { Screenshot } from './feedback-thread.ts'

export const MOST_SCREENSHOTS = 4
export const SCREENSHOT_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']
const MOST_BYTES = 4 * 1024 * 1024

/** Takes what can be sent. Of the rest it tells why the last one can't. */
export async function addScreenshots(present: Screenshot[], files: Iterable<File>) {
  // A copy, so the caller's list stays as it was.
  const screenshots = [...present]
  let refused: Error | undefined
  for (const file of files) {
    // With three present and two good files, the first is taken and the second refused.
    if (screenshots.length >= MOST_SCREENSHOTS) {
      refused = failure(msg`最多附带 ${MOST_SCREENSHOTS} 张截图`)
      break
    }
    if (!SCREENSHOT_TYPES.includes(file.type)) refused = failure('截图只支持 PNG、JPEG、WebP 或 GIF')
    else if (file.size > MOST_BYTES) refused = failure('单张截图不能超过 4MB')
    else screenshots.push(await readScreenshot(file))
  }
  return { screenshots, refused }
}

async function readScreenshot(file: File): Promise<Screenshot> {
  const preview = await readDataUrl(file)
  // What follows the comma: `data:image/png;base64,QUJD` gives `QUJD`.
  const data = preview.slice(preview.indexOf(',') + 1)
  return { name: file.name || translateUi('截图'), mime: file.type, data, preview }
}
