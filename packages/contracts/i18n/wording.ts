// i18n-ignore-file: these rules work on texts that have their English beside the code that shows them

import type { LanguageCode } from './languages.ts'

/** Product wording changes; texts written before keep working because every key passes through here first. */
export function canonicalCustomerKey(key: string) {
  if (isDottedKey(key)) return key
  const rules = OUTSIDE_CLIENTS.test(key) ? KEY_RULES.filter(rule => !rule.appOnly) : KEY_RULES
  return rewrite(key, rules)
}

/** A key of the shell table, such as "app.title", rather than a source text. */
export const isDottedKey = (key: string) => /^[a-z]\w*(\.[\w-]+)+$/i.test(key)

/** Brings a looked-up text into the current wording; translations into other languages are used as stored. */
export function applyTextRules(key: string, text: string, language: LanguageCode | (string & {})) {
  const chinese = language === 'zh-CN' || language === 'zh-TW'
  if (!chinese && language !== 'en') return text
  if (language === 'zh-TW' && text !== key) return text // its catalog is made of what these rules lead to
  const fixed = Object.hasOwn(FIXED_TEXTS, key) ? FIXED_TEXTS[key] : undefined
  if (fixed) return chinese ? (fixed.zh ?? key) : fixed.en
  const rules = chinese ? CHINESE_RULES : ENGLISH_RULES
  return rewrite(
    text,
    rules.filter(rule => (!rule.when || rule.when.test(key)) && !rule.unless?.test(key)),
  )
}

type Rewrite = { from: RegExp; to: string | ((match: string) => string) }

const rewrite = (text: string, rules: Rewrite[]) =>
  rules.reduce((result, { from, to }) => result.replace(from, to as string), text)

/** "客户端" and "client" mean this app, except where programs that connect to it are meant. */
const OUTSIDE_CLIENTS =
  /MCP|trusted clients?|(可信|受信任)的?客户端|选择客户端|选择你正在使用的客户端|客户端配置/i

const thisDevice = (match: string) => (/^[A-Z]/.test(match) ? 'This device' : 'this device')

const KEY_RULES: (Rewrite & { appOnly?: true })[] = [
  { from: /本机\s*Agent/g, to: '此设备上的 Agent' },
  { from: /桌面客户端/g, to: '桌面应用', appOnly: true },
  { from: /客户端/g, to: '应用', appOnly: true },
  { from: /这台电脑|本机/g, to: '此设备' },
  { from: /电脑上/g, to: '此设备上' },
  { from: /\bdesktop clients?\b/gi, to: 'desktop app', appOnly: true },
  { from: /\bclients\b/gi, to: 'apps', appOnly: true },
  { from: /\bclient\b/gi, to: 'app', appOnly: true },
  { from: /\b(?:(?:this|your|the local|local) computer|this machine)\b/gi, to: thisDevice },
]

type TextRule = Rewrite & { when?: RegExp; unless?: RegExp }

const CHINESE_RULES: TextRule[] = [
  { from: /桌面端/g, to: '桌面应用' },
  { from: /服务器本机/g, to: '在线环境' },
  { from: /本机额度/g, to: '自带额度' },
  { from: /本机操作/g, to: '设备访问' },
  { from: /本机\s*Agent/g, to: '此设备上的 Agent' },
  { from: /本机/g, to: '此设备' },
  { from: /服务端|服务器/g, to: '在线服务', unless: /MCP/ },
  { from: /供应商|供應商|provider/gi, to: '模型服务', when: /供应商|provider/i },
  { from: /模型渠道/g, to: '模型配置', when: /模型渠道|可用渠道/ },
  { from: /可用渠道/g, to: '可用配置', when: /模型渠道|可用渠道/ },
]

const ENGLISH_RULES: TextRule[] = [
  { from: /server machine|local machine/gi, to: 'this device' },
  { from: /\bserver(-side)?\b/gi, to: 'online service', unless: /MCP|remote servers?/i },
  { from: /providers?/gi, to: 'model service', when: /供应商|provider/i },
  { from: /channels?/gi, to: 'model configuration', when: /模型渠道|可用渠道/ },
]

/** Texts that hold whatever a catalog says. Without `zh` the key is the Chinese text. */
const FIXED_TEXTS: Record<string, { zh?: string; en: string }> = {
  更新应用: { en: 'Update app' },
  '请从官网下载应用。': { en: 'Download the app from the official website.' },
  '当前应用不支持应用内更新，请下载安装包。': {
    en: 'This app does not support in-app updates. Download the installer.',
  },
  '应用即将关闭，更新完成后会自动重新打开。': {
    en: 'The app is about to close and will reopen when the update finishes.',
  },
  '请在桌面应用中检查更新。': { en: 'Check for updates in the desktop app.' },
  '应用更新已下载完成，重启后生效。': { en: 'The app update has downloaded. Restart to apply it.' },
  '开发版本不提供更新检查，请使用正式桌面应用。': {
    en: 'Development builds do not check for updates. Use the official desktop app.',
  },
  此接口仅在桌面应用中可用: {
    zh: '此功能仅在桌面应用中可用',
    en: 'This feature is only available in the desktop app.',
  },
  '当前设备不支持 MP4 导出，请更新桌面应用后重试': {
    en: 'This device cannot export MP4. Update the desktop app and try again.',
  },
  '此导演台由更新版本创建，请更新应用后打开；原文件已保留': {
    en: 'This director scene was created by a newer version. Update the app to open it. The original file was preserved.',
  },
  '导演台文件内容不完整或版本不兼容，请保留副本后更新应用，或从备份恢复': {
    en: 'The director scene is incomplete or incompatible. Keep a copy, then update the app or restore a backup.',
  },
}
