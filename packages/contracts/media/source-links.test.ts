/*
 * Checks that addresses of posts and profiles become short, uniform links, and that others give an
 * empty string.
 */
import { expect, test } from 'vitest'
import { authorProfileLink, originalWorkLink } from './source-links.ts'

const post = '/some_one/status/1234567890123'

test.each([
  [`https://www.x.com${post}/?s=20`, `https://x.com${post}`],
  [`https://mobile.twitter.com/i/web/status/1234567890`, 'https://twitter.com/i/web/status/1234567890'],
  ['https://mp.weixin.qq.com/s?__biz=a&mid=1', 'https://mp.weixin.qq.com/s?__biz=a&mid=1'],
  ['https://mp.weixin.qq.com/s?__biz=a', ''],
  ['https://comfyworkflows.com/workflows/ab-1?x=1', 'https://comfyworkflows.com/workflows/ab-1'],
  [`http://x.com${post}`, ''],
  [`https://x.com:8443${post}`, ''],
  [`https://x.com@example.com${post}`, ''],
  [`https://x.com.example.com${post}`, ''],
])('%s leads to the work at "%s"', (address, link) => {
  expect(originalWorkLink(new URL(address))).toBe(link)
})

// `Settings` has the form of a user name but gives no link.
test.each([
  ['https://www.x.com/some_one/', 'https://x.com/some_one'],
  ['https://x.com/Settings', ''],
  ['https://x.com/some_one/likes', ''],
  ['https://example.com/some_one', ''],
])('%s leads to the author at "%s"', (address, link) => {
  expect(authorProfileLink(new URL(address))).toBe(link)
})
