/*
 * Gives pieces of code to `findTexts` as strings and checks which Chinese it reports as texts,
 * which as faults and which not at all. No file is read: the name passed along only decides
 * whether the source is taken for a script or a component. The last table tries translations of
 * such keys on `faultOfTranslation`.
 */
import { expect, test } from 'vitest'
import { faultOfTranslation } from './catalogs.ts'
import { findTexts } from './source-texts.ts'

const keysIn = (source: string, file = 'a.ts') => findTexts(file, source).texts.map(({ key }) => key)
/**
 * Keeps the line and the words before the colon, so that the advice after it can change freely.
 */
const faultsIn = (source: string, file = 'a.ts') =>
  findTexts(file, source).faults.map(({ line, problem }) => `${line} ${problem.split(':')[0]}`)

test('texts are found wherever code keeps them, under the key that is looked up', () => {
  const source = `
    const labels = { small: '小', 大: 1 }
    throw failure('客户端已断开', 409)
    translateUi(open ? '收起' : "展开")
    names.join(translateUi('、'))
    msg\`保存\${name}失败：{\${cause}}\`
    t\`共 \${files.length} 个\`
  `
  // The third key is reworded by `canonicalCustomerKey`, and real braces come out quoted, apart
  // from the numbered places. The lone “、” lies outside the range of Chinese characters and counts
  // only because a translating call holds it.
  expect(keysIn(source)).toEqual([
    ...['小', '大', '应用已断开', '收起', '展开', '、', "保存{0}失败：'{'{1}'}'", '共 {0} 个'],
  ])
  expect(keysIn('msg`${list}、${word}`')).toEqual(['{0}、{1}'])
})

test.each([
  ["console.warn('保存失败')"],
  ["// '注释'"],
  ["type Size = '大' | '小'"],
  ["text.startsWith('原图')"],
  ["forModels('推近', 'Push in')"],
  ['/原图/.test(text)'],
  ["// i18n-ignore-file\nconst prompt = '你是助手'"],
])('%s is no message', source => expect(findTexts('a.ts', source)).toEqual({ texts: [], faults: [] }))

test('what can never be translated is a fault', () => {
  expect(faultsIn("alert('失败：' + cause)\nalert(`${name}失败`)")).toEqual([
    '1 Chinese joined with +',
    '2 Chinese in a bare template',
  ])
})

test('a component shows Chinese only through a translating call', () => {
  const component = `<script setup lang="ts">
const tabs = [{ label: '全部' }]
</script>

<template>
  <p title="提示" :aria-label="translateUi('关闭')">保存</p>
  <b v-if="kind === '图片'">{{ '图片' }}</b>
  <i>{{ translateUi('视频') }} {{ t('账号') }}</i>
</template>`
  expect(findTexts('a.vue', component).texts).toEqual([
    { key: '全部', line: 2 },
    { key: '关闭', line: 6 },
    { key: '图片', line: 7 },
    { key: '视频', line: 8 },
    { key: '账号', line: 8, shell: true },
  ])
  // “图片” is a text in the condition of `v-if` but a fault between the braces, where it would be
  // shown untranslated.
  expect(faultsIn(component, 'a.vue')).toEqual([
    '6 Chinese in a plain attribute',
    '6 Chinese as markup',
    '7 Chinese shown as it is',
  ])
})

test.each([
  ['{0} 个文件', '{0, plural, one {# file} other {# files}}', undefined],
  ['{0} 个文件', 'files', /lacks/],
  ['{0} 个文件', '{0} files of {1}', /Error/],
  ['{0} 个文件', '{0, plural, one {# file}}', /Error/],
  ['保存', 'Save {', undefined],
])('“%s” as “%s”', (key, text, fault) => {
  // The last row passes with its open brace, as its key has no places to fill.
  const found = faultOfTranslation({ file: '', key, text })
  if (fault) expect(found).toMatch(fault)
  else expect(found).toBeUndefined()
})
