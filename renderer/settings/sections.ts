import type { Component } from 'vue'
import { SUPPORTED_LANGUAGES } from '#contracts/i18n/languages'
import { canvasPluginClientIds, mcpClientApps } from '#contracts/mcp/agent-apps'
import { lazyPanel, type PageIconName } from '#renderer/kit'
import { canvasShortcutCatalog } from '#renderer/shortcuts'

/** Texts are keys, so that they follow the language. */
export type SettingsSection = {
  id: string
  label: string
  description: string
  /** What else people search for when they mean its page: words that stand on it, and everyday ones. */
  holds: string[]
  icon: PageIconName
  /** Loads when it is first shown. */
  page: Component
  /** Lives on while other sections are shown, with what was typed into it. */
  kept?: boolean
  /** For its page, from what follows the colon in a panel such as "mcp:codex". */
  props?(detail?: string): object
}

type SettingsGroup = { label: string; sections: SettingsSection[] }

/** All sections, in the order of the list beside them. */
const settingsGroups: SettingsGroup[] = [
  {
    label: '通用',
    sections: [
      {
        id: 'ui',
        label: '外观',
        description: '主题、强调色、字号与圆角',
        holds: [
          '界面外观',
          '明暗主题',
          '浅色',
          '深色',
          '强调颜色',
          '背景颜色',
          '字体大小',
          '界面圆角',
          '字体、配色、夜间模式',
        ],
        icon: 'appearance',
        page: lazyPanel(() => import('./appearance/appearance-page.vue')),
      },
      {
        id: 'language',
        label: '语言',
        description: '应用界面使用的语言',
        holds: ['更多语言', ...SUPPORTED_LANGUAGES.map(({ name }) => name)],
        icon: 'language',
        page: lazyPanel(() => import('./pages/language-page.vue')),
      },
      {
        id: 'storage',
        label: '数据与存储',
        description: '作品保存在哪里，删除后会去哪里',
        holds: ['存放位置', '打开文件夹', '删除后会去哪里', '回收站', '废纸篓', '备份、磁盘空间'],
        icon: 'storage',
        page: lazyPanel(() => import('./pages/storage-page.vue')),
      },
    ],
  },
  {
    label: '画布',
    sections: [
      {
        id: 'canvas',
        label: '显示与动效',
        description: '启动、画布渲染与连线的视觉效果',
        holds: ['画布性能', '启动动画', '节点连线动画', '节点连线高亮颜色'],
        icon: 'motion',
        page: lazyPanel(() => import('./pages/display-page.vue')),
      },
      {
        id: 'shortcuts',
        label: '快捷键',
        description: '在画布上用键盘完成常用操作',
        holds: ['触摸板与鼠标', '键盘与鼠标', ...canvasShortcutCatalog.map(({ label }) => label)],
        icon: 'shortcuts',
        page: lazyPanel(() => import('./shortcuts/shortcuts-page.vue')),
      },
      {
        id: 'nodes',
        label: '节点类型',
        description: '决定「添加」菜单里有哪些节点',
        holds: ['安装插件', '节点插件', '文件扩展'],
        icon: 'nodes',
        page: lazyPanel(() => import('./pages/node-types-page.vue')),
      },
    ],
  },
  {
    label: 'AI',
    sections: [
      {
        id: 'languageModel',
        label: '文本模型',
        description: 'Agent 与文本节点默认使用的模型',
        holds: ['API Key', 'API 地址', '模型配置', '授权中心', '账号登录', 'OAuth 登录', 'Token'],
        icon: 'textModel',
        page: lazyPanel(() => import('./models/text-models-page.vue')),
      },
      {
        id: 'mediaModel',
        label: '图片与视频',
        description: '每个模型支持的尺寸、时长、参考与积分',
        holds: ['图片模型', '视频模型', '尺寸', '积分'],
        icon: 'media',
        page: lazyPanel(() => import('./models/media/media-models-page.vue')),
      },
      {
        id: 'personalization',
        label: '说明与记忆',
        description: '告诉 Agent 你的习惯，并管理它记住的内容',
        holds: ['创作说明', '创作记忆', '本项目补充说明'],
        icon: 'memory',
        page: lazyPanel(() => import('./personalization/personalization-page.vue')),
        kept: true,
      },
    ],
  },
  {
    label: '连接',
    sections: [
      {
        id: 'mcp',
        label: '插件',
        description: '使用画布',
        holds: [
          'MCP 服务地址',
          'MCP 访问令牌',
          'Agent 接入说明',
          ...canvasPluginClientIds.map(id => mcpClientApps[id].label),
        ],
        icon: 'connect',
        page: lazyPanel(() => import('./outside-agents/outside-agents-page.vue')),
        props: initialClient => ({ initialClient }),
      },
      {
        id: 'computer',
        label: '设备访问',
        description: '允许 Agent 处理此设备上的文件',
        holds: ['默认工作文件夹', '整理文件、运行命令、使用已安装的软件', 'macOS 系统文件权限'],
        icon: 'device',
        page: lazyPanel(() => import('./device/device-page.vue')),
      },
    ],
  },
  {
    label: '',
    sections: [
      {
        id: 'about',
        label: '关于Quorvex',
        description: '版本、更新与官网',
        holds: ['应用版本', '检查更新', 'Quorvex官网'],
        icon: 'about',
        page: lazyPanel(() => import('./pages/about-page.vue')),
      },
    ],
  },
]

/** The section that a panel such as "shortcuts" or "mcp:codex" names, else the first. */
export function sectionOf(panel = '') {
  const all = settingsGroups.flatMap(({ sections }) => sections)
  return all.find(({ id }) => id === panel.split(':')[0]) ?? all[0]!
}

/** Sections whose words, or whose group's, hold each word that is searched for: "font size" finds "Font, text size". */
export function findSections(search: string, translate: (key: string) => string, locale?: string) {
  /** People write "plugin", "plug-in" and "sign in" as they like. */
  const plain = (text: string) => text.toLocaleLowerCase(locale).replaceAll('-', '')
  const wanted = plain(search).trim().split(/\s+/)
  return settingsGroups.flatMap(group => {
    const sections = group.sections.filter(({ label, description, holds }) => {
      const words = plain(
        [label, description, ...holds, group.label].map(key => key && translate(key)).join(' '),
      )
      return wanted.every(word => words.includes(word))
    })
    return sections.length ? [{ ...group, sections }] : []
  })
}
