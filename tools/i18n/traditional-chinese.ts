// i18n-ignore-file: these are words of another script

import { existsSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { Converter } from 'opencc-js/cn2t'
import { applyTextRules } from '#contracts/i18n/wording'
import { readAppTexts } from './app-texts.ts'
import { filesOf, writeCatalog } from './language-files.ts'

/** Two words of the mainland that the converter would make one of, or take for another. */
const SOURCE_TERMS: [from: string, to: string][] = [
  ['预设声音', '预置声音'],
  ['预设', '预设集'],
  ['查找', '寻找'],
  ['扩展名', '扩展名称'],
  ['扩展范围', '延伸范围'],
  ['自由扩展', '自由延伸'],
  ['并联系', '并联络'],
  ['在访达中', '在 Finder 中'],
  ['文件资源管理器', '文件总管'],
  ['桌面应用', '桌面应用程序'],
  ['更新应用', '更新应用程序'],
  ['需要应用的', '需要套用的'],
  ['未应用本轮', '未套用本轮'],
  ['应用会自动', '应用程序会自动'],
  ['并成组', '並成組'],
  ['视角里', '视角裡'],
  ['控件', '控制项'],
]

/** What a reader in Taiwan calls things where the converter keeps the mainland's word. */
const TERMS: [from: string, to: string][] = [
  ['當前', '目前'],
  ['地址', '位址'],
  ['訪問', '存取'],
  ['充值', '儲值'],
  ['賬號', '帳號'],
  ['賬戶', '帳戶'],
  ['賬', '帳'],
  ['許可權', '權限'],
  ['配置', '設定'],
  ['匹配', '相符'],
  ['擴充套件', '擴充功能'],
  ['映象', '鏡像'],
  ['質量', '品質'],
  ['臺', '台'],
  ['分屏', '分割畫面'],
  ['文本', '文字'],
  ['反饋', '意見回饋'],
  ['補丁', '修補檔'],
  ['標識', '識別碼'],
  ['校驗', '驗證'],
  ['回收站', '資源回收筒'],
  ['廢紙簍', '垃圾桶'],
  ['引數', '參數'],
  ['型別', '類型'],
  ['釋出', '發布'],
  ['快捷鍵', '快速鍵'],
  ['重定向', '重新導向'],
  ['請通過', '請透過'],
  ['程式碼塊', '程式碼區塊'],
  ['區域性', '局部'],
  ['回撥', '回呼'],
  ['字尾', '副檔名'],
  ['全屏', '全螢幕'],
  ['迴圈', '循環'],
  ['導演台文件', '導演台檔案'],
  ['應用的', '應用程式的'],
  ['郵箱', '電子郵件'],
  ['獲取', '取得'],
  ['協議', '協定'],
  ['拖動', '拖曳'],
  ['超時', '逾時'],
  ['響應', '回應'],
  ['稽核', '審核'],
  ['會話', '工作階段'],
  ['令牌', '權杖'],
  ['憑據', '憑證'],
  ['證書', '憑證'],
  ['域名', '網域名稱'],
  ['只讀取', '僅讀取'],
  ['只讀', '唯讀'],
  ['自定義', '自訂'],
  ['普通檔案', '一般檔案'],
  ['二進位制', '二進位'],
  ['標籤頁', '分頁'],
  ['對映', '對應'],
  ['構建', '建置'],
  ['下劃線', '底線'],
  ['短橫線', '連字號'],
  ['粘合', '黏合'],
  ['水印', '浮水印'],
  ['導航', '導覽'],
  ['三檢視', '三視圖'],
  ['先通過 ', '先透過 '],
  ['能通過 ', '能透過 '],
  ['以通過 ', '以透過 '],
  ['法通過 ', '法透過 '],
  ['模式通過', '模式透過'],
  ['撤銷', '復原'],
  ['復原授權', '撤銷授權'],
  ['授權已復原', '授權已撤銷'],
  ['“', '「'],
  ['”', '」'],
]

/** Writes both files of zh-TW from the texts that a reader of zh-CN sees. */
export function writeTraditionalChinese(root: string) {
  const files = filesOf('zh-TW')
  // This file is among the sources, so that a change to the word lists above leads to new
  // catalogs.
  const sources = [
    'resources/locales/en.json',
    'renderer/i18n/shell-texts.zh-CN.json',
    'packages/contracts/i18n/wording.ts',
    'tools/i18n/traditional-chinese.ts',
  ]
  // A missing file has the time 0, so a missing catalog is older than any source that exists and
  // gets written.
  const timeOf = (file: string) => (existsSync(join(root, file)) ? statSync(join(root, file)).mtimeMs : 0)
  const oldest = Math.min(...Object.values(files).map(timeOf))
  // Both catalogs must be as new as every source. With catalogs of the times 500 and 800 and a
  // source of 600, the older one is out of date and both are written again.
  if (sources.every(source => timeOf(source) <= oldest)) return
  const convert = traditionalConverter()
  // The rules for zh-CN come before the conversion, while the key stays as it is, since the app
  // looks texts up by it.
  const texts = [...readAppTexts(root).values()].map(({ key, chinese, kind }) => ({
    kind,
    entry: [key, convert(applyTextRules(key, chinese, 'zh-CN'))] as [string, string],
  }))
  // Takes the kind to leave out, not the one to keep: the messages go without “id” texts and the
  // shell without “message” texts, so a text of neither kind lands in both files.
  const entries = (other: 'id' | 'message') =>
    texts.flatMap(({ kind, entry }) => (kind === other ? [] : [entry]))
  writeCatalog(join(root, files.messages), entries('id'))
  writeCatalog(join(root, files.shell), entries('message'))
  // also where nothing has changed, or the next look would convert it all again
  for (const file of Object.values(files)) utimesSync(join(root, file), new Date(), new Date())
}

/**
 * Replaces terms before the conversion, in simplified characters, and again after it, in
 * traditional ones, so an entry works only in the list of its own script.
 */
export function traditionalConverter() {
  const convert = Converter({ from: 'cn', to: 'twp' })
  // Each pair works on the result of those before it, so the order of a list matters. “预设声音” must
  // come before “预设”, or it would become “预设集声音”; and “撤銷授權” first turns into “復原授權”, which the
  // later pair turns back.
  const replace = (text: string, terms: typeof TERMS) =>
    terms.reduce((result, [from, to]) => result.replaceAll(from, to), text)
  // The pattern matches the empty spot between a Chinese character and the Latin name, on either
  // side. The space is thus put in without replacing a letter, and where one stands already
  // nothing matches.
  return (text: string) =>
    replace(convert(replace(text, SOURCE_TERMS)), TERMS).replace(
      /(?<=\p{Script=Han})(?=Quorvex)|(?<=Quorvex)(?=\p{Script=Han})/gu,
      ' ',
    )
}
