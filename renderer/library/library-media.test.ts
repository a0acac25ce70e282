/*
 * Checks which addresses a work's media get, with and without the desktop app. The code looks at
 * `window.quorDesktop` on each call, so a test can switch between the two by stubbing `window`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { libraryAssetUrl, libraryCardMedia, libraryMediaList } from './library-media.ts'

afterEach(() => vi.unstubAllGlobals())

const work = {
  tweet_id: '1234567890',
  images: [{ local: '/images/1/a.jpg', url: 'HTTPS://example.com/a.jpg' }],
  videos: [
    { local: 'videos/1.mp4', url: 'https://example.com/1.MP4?x=1', poster: 'images/1/video_2.jpg', index: 2 },
  ],
}

test('a clip plays from the desktop where there is one, else from its copies', () => {
  vi.stubGlobal('window', {})
  // A poster named in this pattern gets the version added; the image beside it doesn't.
  const poster = './images/1/video_2.jpg?v=archive-poster-1'
  expect(libraryMediaList(work)).toEqual([
    { type: 'image', sources: ['./images/1/a.jpg', 'HTTPS://example.com/a.jpg'] },
    { type: 'video', sources: ['./videos/1.mp4', 'https://example.com/1.MP4?x=1'], poster },
  ])
  vi.stubGlobal('window', { quorDesktop: {} })
  expect(libraryCardMedia(work)).toEqual({
    full: [poster, './images/1/a.jpg', 'HTTPS://example.com/a.jpg'],
    video: ['/api/library/videos/1234567890/2'],
  })
})

test('a clip that is elsewhere shows its poster', () => {
  vi.stubGlobal('window', {})
  // The address has no clip's extension, so nothing is playable; as it has a picture's, it serves
  // as the poster.
  const linked = { tweet_id: 'x', videos: [{ url: 'https://example.com/still.webp' }] }
  expect(libraryMediaList(linked)).toEqual([
    { type: 'video-link', sources: ['https://example.com/still.webp'] },
  ])
  expect(libraryAssetUrl('')).toBeUndefined()
})
