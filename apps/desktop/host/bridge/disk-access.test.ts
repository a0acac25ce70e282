import { expect, test } from 'vitest'
import { diskAccessPane, probeDiskAccess } from './disk-access.ts'
import { dragHelperDocument } from './permission-drag-helper.ts'

test.each([
  ['darwin', ['EPERM', 'ENOENT', ''], 'granted'],
  ['darwin', ['ENOENT', 'EACCES', 'ENOENT'], 'missing'],
  ['darwin', ['ENOENT', 'ENOENT', 'EIO'], 'unknown'],
  ['win32', ['', '', ''], 'unknown'],
])('on %s, folders that answer %j mean %s', async (platform, codes, state) => {
  const answers = codes.values()
  const list = async () => {
    const code = answers.next().value
    if (code) throw Object.assign(new Error(code), { code })
  }
  expect(await probeDiskAccess({ platform, paths: { home: '/Users/ann' } }, list)).toBe(state)
})

test.each([
  ['12.7.1', 'preference.security?'],
  ['13.0', 'PrivacySecurity.extension?'],
])('macOS %s has the pane %s', (version, pane) => expect(diskAccessPane(version)).toContain(pane))

test('the helper shows the page’s texts as text, and its own where there are none', () => {
  const page = dragHelperDocument(
    { title: ' ', close: '"><script>', hint: 'x'.repeat(99) },
    'data:image/png;base64,',
  )
  expect(page).toContain('<strong>Quorvex</strong>')
  expect(page).toContain('aria-label="&#34;&#62;&#60;script&#62;"')
  expect(page).toContain(`<span>${'x'.repeat(60)}</span>`)
})
