import { storedMimeType } from '#contracts/media/file-extensions'

/** The type under which a file that ffmpeg made enters the project. Of others, ".ts" may also be a program. */
export const outputMime = (path: string) => (/\.ts$/i.test(path) ? 'video/mp2t' : storedMimeType(path))
