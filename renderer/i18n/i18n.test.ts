// @vitest-environment node
import { beforeAll, expect, test, vi } from 'vitest'
import { effect } from 'vue'
import { msg } from '#contracts/i18n/message'
import { createCatalogs } from './catalogs.ts'
import { loadMessageCatalog, setMessageLanguage, translateFormat, translateUi } from './message-runtime.ts'
import { loadShellCatalog, t, translateShell } from './shell-texts.ts'
import { userErrorText } from './user-error-text.ts'

// The tests look texts up synchronously, so the tables must be there first. German is left out on
// purpose of the list, and its row below falls back to English.
beforeAll(async () => {
  await Promise.all(['en', 'ja', 'zh-TW'].flatMap(code => [loadMessageCatalog(code), loadShellCatalog(code)]))
})

test('a view follows the language by itself', () => {
  const seen: string[] = []
  setMessageLanguage('zh-CN')
  // The effect runs once when it is made and again after each switch, so three entries mean one
  // run for each language. `zh_TW` is taken as `zh-TW`.
  effect(() => void seen.push(`${translateUi('请先登录')} / ${t('desktop.nav.settings')}`))
  setMessageLanguage('ja')
  setMessageLanguage('zh_TW')
  expect(seen).toEqual(['请先登录 / 设置', '先にログインしてください / 設定', '請先登入 / 設定'])
})

test('a language whose table can’t be had begins in English', async () => {
  // Makes the import below evaluate the module anew, without the tables that `beforeAll` has
  // loaded.
  vi.resetModules()
  const fresh = await import('./message-runtime.ts')
  await fresh.loadMessageCatalog('sw')
  expect(fresh.translateMessage('充值', undefined, 'ar')).toBe('Top up')
})

test('texts carry values', () => {
  setMessageLanguage('en')
  expect(translateFormat`本次已扣 ${3} 积分。`).toBe('3 credits were charged.')
  // Without a translation the source text is shown, with its value still filled in.
  expect(translateUi(msg`没有译文 ${3}`)).toBe('没有译文 3')
  expect([1, 3].map(n => t('shell.home.files', { n }))).toEqual(['1 file', '3 files'])
  // The name contains a placeholder of its own, which must come out as written: values that are
  // put in aren't searched again.
  expect(t('studio.home.confirmDelete', { name: "it's {n}", bin: 'Trash' })).toMatch(
    /^Delete “it's \{n\}”\?\n\n.* Trash\. .* Trash\.$/,
  )
})

test.each([
  ['zh-CN', '文件不存在', '文件不存在'],
  ['ja', '文件不存在', 'ファイルが存在しません'],
  ['de', '文件不存在', "The file doesn't exist"],
  ['zh-TW', 'app.studioLoading', '正在載入工作台…'],
  ['en', 'no.such.id', 'no.such.id'],
])('in %s the shell shows %s as %s', (language, key, text) =>
  expect(translateShell(language, key)).toBe(text),
)

// An error that matches a known text is shown in English, even from Japanese or with a number in
// it. Internal details and unknown sentences give way to a general text, which is why the 6-digit
// code passes and the kingdom doesn't.
test.each([
  [{ message: '邮箱或密码不正确' }, { status: 401 }, /password is incorrect/],
  [new Error('connect ECONNREFUSED 10.0.0.3:443'), { status: 500 }, /^The response can't be read right now/],
  ['请求 https://relay.example 失败', {}, "That didn't work. Please try again."],
  ['Please sign in first', {}, 'Please sign in first'],
  ['ファイルが存在しません', {}, "The file doesn't exist"],
  ['本次已扣 12.5 积分；如需核对请联系Quorvex团队。', {}, '12.5 credits were charged.'],
  ['Enter the 6-digit code', {}, 'Enter the 6-digit code'],
  ['Enter the kingdom', {}, "That didn't work. Please try again."],
  [undefined, {}, "That didn't work. Please try again."],
])('the error %s is shown in English', (error, context, shown) => {
  setMessageLanguage('en')
  expect(userErrorText(error, context)).toMatch(shown)
})

test('a table is fetched once, and again only after a failure', async () => {
  let fetches = 0
  const { load, of } = createCatalogs({
    ja: async () => {
      if (++fetches === 1) throw new Error('offline')
      return { 保存: '保存' }
    },
  })
  // Both calls share the first fetch, which fails. `load` settles all the same and leaves no
  // table, so the count is 1.
  await Promise.all([load('ja'), load('ja')])
  expect([fetches, of('ja')]).toEqual([1, undefined])
  // The failed load was forgotten, so this round fetches once more and the count is 2. `xx` has no
  // fetcher and settles at once; the load after it finds the table.
  await Promise.all([load('ja'), load('ja'), load('xx')])
  await load('ja')
  expect([fetches, of('ja')]).toEqual([2, { 保存: '保存' }])
})
