/** Pictures and films at their addresses. */

export { withLength } from './film-length.ts'
export { holdsOnlySound } from './holds-only-sound.ts'
export { decodeImage, loadImage, unloadImage, withImage } from './load-image.ts'
export { previewUrl, videoPlaybackUrl } from './media-urls.ts'
export { unloadMedia } from './unload-media.ts'
export { attachVideoSource, vVideoSource } from './video-source.ts'
