/*
 * Tests the checks on translated values, then the way a batch takes from printing to the catalogs.
 * The first tests pass texts straight to `faultsOfValue`, `fillingFaults` and the converter. The
 * last ones need a root with catalogs, which is made anew before each test, and they read the
 * numbers of the texts from what `printBatch` has printed, so printing has to come before merging.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppText } from './app-texts.ts'
import { mergeBatch, printBatch } from './batches.ts'
import { fillingFaults } from './filling-faults.ts'
import { filesOf } from './language-files.ts'
import type { TranslatedLanguage } from './languages.ts'
import { traditionalConverter } from './traditional-chinese.ts'
import { faultsOfValue } from './value-faults.ts'

/**
 * Here the key is the Chinese itself; a text with a key of its own would need another object.
 */
const message = (chinese: string, english: string, kind: AppText['kind'] = 'message'): AppText => ({
  key: chinese,
  chinese,
  english,
  kind,
})

// Each row holds the language, the Chinese, the English, the translation and a pattern for its
// fault, or undefined where it must pass. Many rows come in pairs that differ in one point, such
// as the leading space in Vietnamese or the comma in Arabic, so that a rule made too strict fails
// as well as one made too loose.
test.each<[TranslatedLanguage, string, string, string, RegExp | undefined]>([
  ['ru', '{0} 个文件', '{0} files', 'Файлов: {0}', undefined],
  ['ru', '{0} 个文件', '{0} files', 'Файлов', /holds \{\} instead of \{0\}/],
  ['ru', '{0} 个文件', '{0} files', '{0, plural, one {# файл} other {# файла}}', /one wording/],
  ['ru', '删除“{0}”', 'Delete “{0}”', 'Удалить “{0}”', /« »/],
  ['ru', '保存', 'Save', 'Save', /foreign letters/],
  ['ru', '保存', 'Save', '保存', /Chinese characters/],
  ['ru', '通义千问', 'Qwen', 'Qwen', undefined],
  ['ru', '保存Quorvex说明', 'Save instructions', 'Сохранить инструкции', /lacks “Quorvex”/],
  ['ru', '先用 listTags 查看', 'Use listTags first', 'Сначала вызовите список меток', /lacks “listTags”/],
  ['ru', '不能超过 4000 字', 'Up to 4,000 characters', 'Не более 4 000 символов', undefined],
  ['tr', '{0}的值', 'The value of {0}', "{0}'nun değeri", undefined],
  ['tr', '{0}的值', 'The value of {0}', "Değer '{0}'", /instead of \{0\}/],
  ['vi', '（未连接）', ' (not connected)', ' (chưa kết nối)', undefined],
  ['vi', '（未连接）', ' (not connected)', '(chưa kết nối)', /white space/],
  ['ar', '删除，重试？', 'Delete, try again?', 'حذف، إعادة المحاولة؟', undefined],
  ['ar', '删除，重试？', 'Delete, try again?', 'حذف, إعادة المحاولة?', /own marks/],
  ['ar', '第一页', 'Page 1', 'الصفحة ١', /digits/],
  ['ar', '保存', 'Save', '\u200fحفظ', /invisible mark/],
  ['fa', '显示', 'Show', 'نمایش می‌دهد', undefined],
  ['fa', '显示', 'Show', 'يك', /ک, ی/],
  ['ta', '显示', 'Show', 'காட்\u200cடு', /joiner/],
  ['te', '文件', 'Files', 'ఫైల్\u200cలు', undefined],
  ['hi', '已停止。', 'Stopped.', 'रोक दिया गया।', undefined],
  ['mr', '已停止', 'Stopped', 'थांबवले।', /full stop/],
  ['th', '已停止。', 'Stopped.', 'หยุดแล้ว', undefined],
  ['th', '已停止。', 'Stopped.', 'หยุดแล้ว.', /no sentence/],
  ['hi', '已停止', 'Stopped', 'रोक दिया गया है.', /“।”/],
  ['ja', '保存', 'Save', '保存', undefined],
  ['ja', '删除', 'Delete', '删除', /“删”/],
  ['ja', '设置', 'Settings', 'Settings', /foreign letters/],
])('in %s “%s” (%s) may read “%s”: %s', (language, chinese, english, value, fault) => {
  // No words from a glossary are passed, so the rows show what the check does without them.
  const found = faultsOfValue(message(chinese, english), value, language)
  // The whole list is compared: a second fault fails the row even when the expected one is there.
  expect(found).toEqual(fault ? [expect.stringMatching(fault)] : [])
})

// Russian has the forms one, few, many and other, so “two” is refused; without “other” the text
// can't be parsed at all.
test.each<[string, RegExp | undefined]>([
  ['{n, plural, one {# файл} few {# файла} many {# файлов} other {# файла}}', undefined],
  ['{n, plural, two {# файла} other {# файлов}}', /branch “two”/],
  ['{n, plural, one {# файл}}', /parse/],
  ['Файлов: {n}', /counts with \{n, plural/],
])('the studio counts its files as “%s”: %s', (value, fault) => {
  const files = message('{n, plural, other {# 个文件}}', '{n, plural, one {# file} other {# files}}', 'id')
  const found = faultsOfValue(files, value, 'ru')
  expect(found).toEqual(fault ? [expect.stringMatching(fault)] : [])
})

/** Longer texts in English, Indonesian and Malay, Hindi and Marathi. */
const LONGER = [
  [
    'The file is too large',
    'Berkas terlalu besar',
    'Fail terlalu besar',
    'फ़ाइल बहुत बड़ी है',
    'फाइल खूप मोठी आहे',
  ],
  ['Open the canvas first', 'Buka kanvas dulu', 'Buka kanvas dahulu', 'पहले कैनवास खोलें', 'आधी कॅनव्हास उघडा'],
  ['The project was not found', 'Proyek tidak ada', 'Projek tiada', 'प्रोजेक्ट नहीं मिला', 'प्रोजेक्ट सापडला नाही'],
].map(([english, id, ms, hi, mr], index) => ({
  text: message(`文件${index}`, english!),
  values: { en: english!, id: id!, ms: ms!, hi: hi!, mr: mr! },
}))

test.each<
  [TranslatedLanguage, keyof (typeof LONGER)[number]['values'], keyof (typeof LONGER)[number]['values']]
>([
  ['ms', 'id', 'ms'],
  ['mr', 'hi', 'mr'],
  ['id', 'en', 'id'],
])('a catalog in %s that was filled with %s is found out', (language, source, own) => {
  // The values to check change with `code`, but the catalog they are compared with stays that of
  // `source`. The same setting thus has to raise the alarm for copied values and keep quiet for
  // the language's own.
  const filledWith = (code: typeof source) =>
    fillingFaults(
      language,
      LONGER.map(({ text, values }) => ({ text, value: values[code] })),
      new Map([[source, new Map(LONGER.map(({ text, values }) => [text.key, values[source]]))]]),
    ).join('\n')
  expect(filledWith(source)).toMatch(`reads as in ${source}`)
  // Related languages share many words: “Buka kanvas dahulu” differs from the Indonesian in its
  // last word only, and still has to pass.
  expect(filledWith(own)).toBe('')
})

test('one text can’t stand for many', () => {
  const texts = ['One file is open', 'The file is closed', 'No file was found', 'This file is yours']
  // The English differs in all four while the value stays the same. No other catalogs are given,
  // so only the repetition can be reported.
  const same = texts.map((english, index) => ({ text: message(`文${index}`, english), value: 'Файл' }))
  expect(fillingFaults('ru', same, new Map())).toEqual(['“Файл” stands for 4 different texts'])
})

test('traditional Chinese has Taiwan’s words and quotation marks', () => {
  const convert = traditionalConverter()
  // Most of these words need both steps: the converter makes “當前” of “当前”, and the list of terms
  // then makes “目前” of that.
  expect(convert('当前账号无法访问“素材库”地址，请充值')).toBe('目前帳號無法存取「素材庫」位址，請儲值')
})

/**
 * Short and long texts take turns, so that a slip by one line puts a long translation beside a
 * short text and the other way round. Keep that order, and at least eleven entries: the slip test
 * drops one, and `slippedFrom` gives no verdict on fewer than ten lines.
 */
const TEXTS = [
  ['账号', 'Account', 'Аккаунт'],
  [
    '账号信息暂不可用，请稍后重试',
    "Your account can't be loaded right now",
    'Данные аккаунта временно недоступны',
  ],
  ['密码', 'Password', 'Пароль'],
  [
    '已退出登录，请重新打开应用后继续',
    'You are signed out. Open the app again',
    'Вы вышли. Откройте приложение снова',
  ],
  ['邮箱', 'Email', 'Почта'],
  [
    '角色列表暂时无法读取，请重试',
    "The characters can't be loaded right now",
    'Персонажей не удалось загрузить',
  ],
  ['语言', 'Language', 'Язык'],
  ['新密码至少需要八位', 'The new password needs eight characters', 'В новом пароле нужно восемь символов'],
  ['视频', 'Video', 'Видео'],
  [
    '换一个关键词继续找灵感',
    'Try another keyword for more inspiration',
    'Попробуйте другое слово для поиска',
  ],
  ['布局', 'Layout', 'Вид'],
  ['部分内容暂时无法加载', "Some content can't be loaded right now", 'Часть содержимого сейчас недоступна'],
] as const

let root = ''
/**
 * All that `console.log` was given since the test began, one line for each call.
 */
let printed = ''

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'quorvex-texts-'))
  printed = ''
  vi.spyOn(console, 'log').mockImplementation(line => void (printed += `${line}\n`))
  const write = (file: string, content: object) => {
    mkdirSync(dirname(join(root, file)), { recursive: true })
    writeFileSync(join(root, file), JSON.stringify(content))
  }
  // “账号” is also among the texts above, so it belongs to both files of a language; “app.name” is a
  // key whose Chinese stands in the other shell file.
  write('renderer/i18n/shell-texts.en.json', { 'app.name': 'Name', 账号: 'Account' })
  write('renderer/i18n/shell-texts.zh-CN.json', { 'app.name': '名称' })
  write(
    'packages/a/messages.en.json',
    Object.fromEntries(TEXTS.map(([chinese, english]) => [chinese, english])),
  )
})

afterEach(() => {
  rmSync(root, { recursive: true })
  // A refused batch sets the exit code to 1, which would otherwise make the whole test run end as
  // failed.
  process.exitCode = undefined
  vi.restoreAllMocks()
})

const read = (file: string) => JSON.parse(readFileSync(join(root, file), 'utf8')) as Record<string, string>

/**
 * The batch lies in the temporary root and goes away with it.
 */
function merge(lines: string[]) {
  writeFileSync(join(root, 'batch.txt'), lines.join('\n'))
  mergeBatch(root, 'ru', join(root, 'batch.txt'))
}

test('a translated batch fills both files of its language', () => {
  printBatch(root, 'ru')
  // With the `m` flag `^` fits the start of any printed line, and the tab after the Chinese keeps
  // “账号” from finding the longer text that begins with it.
  const numberOf = (chinese: string) => new RegExp(`^(\\d+)\t${chinese}\t`, 'm').exec(printed)![1]
  merge([
    `${numberOf('名称')}\tНазвание`,
    ...TEXTS.map(([chinese, , russian]) => `${numberOf(chinese)}\t${russian}`),
  ])
  // Twelve texts from the list and the name of the app; “账号” counts once, although it goes into
  // two files.
  expect(printed).toMatch('13 texts taken, 0 refused')
  const { messages, shell } = filesOf('ru')
  expect(read(shell)).toEqual({ 'app.name': 'Название', 账号: 'Аккаунт' })
  expect(read(messages)).toEqual(Object.fromEntries(TEXTS.map(([chinese, , russian]) => [chinese, russian])))
})

test('a batch whose numbers slipped by one line is refused whole', () => {
  printBatch(root, 'ru')
  const numbers = TEXTS.map(([chinese]) => new RegExp(`^(\\d+)\t${chinese}\t`, 'm').exec(printed)![1])
  // The numbers stay in order while the translations start at the second: the number of “账号” gets
  // the sentence about account data, and the last number is left over.
  merge(TEXTS.slice(1).map(([, , russian], index) => `${numbers[index]}\t${russian}`))
  expect(printed).toMatch('Nothing was taken')
  // The refusal must also reach whoever started the command, not just the printed text.
  expect(process.exitCode).toBe(1)
})
