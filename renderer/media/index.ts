/** Pictures and films at their addresses. */

export { loadImage, unloadImage } from './load-image.ts'
export { previewUrl, videoPlaybackUrl } from './media-urls.ts'
export { attachVideoSource, vVideoSource } from './video-source.ts'
