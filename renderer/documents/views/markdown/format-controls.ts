import {
  PhArrowClockwise,
  PhArrowCounterClockwise,
  PhCodeBlock,
  PhLink,
  PhListBullets,
  PhPlus,
  PhQuotes,
  PhTable,
  PhTextB,
  PhTextH,
  PhTextItalic,
  PhTextUnderline,
} from '@phosphor-icons/vue'
import { ElMessage } from 'element-plus'
import { msg, type Message } from '#contracts/i18n/message'
import type { ExtensionContext } from '#renderer/documents/viewers/extension-context'
import { translateUi } from '#renderer/i18n'
import type { MenuItem } from '#renderer/kit'
import { editLink, insertImageByAddress } from './ask-address.ts'
import type { RichEditor } from './use-rich-editor.ts'

type Chain = ReturnType<RichEditor['chain']>

const LEVELS = [1, 2, 3, 4, 5, 6] as const

/** The toolbar's groups, as they are for the caret's place. A control with `children` is a menu. */
export function formatControls(editor: RichEditor, context: ExtensionContext): MenuItem[][] {
  const control = (text: string | Message, more: Partial<MenuItem>): MenuItem => {
    const label = translateUi(text)
    return { key: label, label, ...more }
  }
  const command = (text: string | Message, run: (chain: Chain) => Chain, more?: Partial<MenuItem>) =>
    control(text, { onSelect: () => run(editor.chain().focus()).run(), ...more })
  const format = (text: string, name: string, run: (chain: Chain) => Chain, more?: Partial<MenuItem>) =>
    command(text, run, { checked: editor.isActive(name), ...more })
  const align = (text: string, textAlign: string, more?: Partial<MenuItem>) =>
    command(text, chain => chain.setTextAlign(textAlign), {
      checked: editor.isActive({ textAlign }),
      ...more,
    })
  const level = LEVELS.find(level => editor.isActive('heading', { level }))

  const copy = () =>
    context.writeClipboardText(context.text).then(
      () => ElMessage.success(translateUi('已复制 Markdown')),
      () => ElMessage.error(translateUi('复制失败，请检查剪贴板权限')),
    )

  const lists = [
    format('无序列表', 'bulletList', chain => chain.toggleBulletList()),
    format('有序列表', 'orderedList', chain => chain.toggleOrderedList()),
    format('任务列表', 'taskList', chain => chain.toggleTaskList()),
  ]
  const blocks = [
    command('正文', chain => chain.setParagraph(), { checked: !level }),
    ...LEVELS.map(own =>
      command(msg`标题 ${own}`, chain => chain.setHeading({ level: own }), { checked: own === level }),
    ),
  ]
  const inserts = [
    control('图片链接', { onSelect: () => insertImageByAddress(editor) }),
    command('表格', chain => chain.insertTable({ rows: 3, cols: 3, withHeaderRow: true })),
    command('分隔线', chain => chain.setHorizontalRule()),
  ]
  const table = [
    command('在下方插入行', chain => chain.addRowAfter()),
    command('在右侧插入列', chain => chain.addColumnAfter()),
    command('删除当前行', chain => chain.deleteRow()),
    command('删除当前列', chain => chain.deleteColumn()),
    command('删除表格', chain => chain.deleteTable()),
  ]
  const more = [
    format('删除线', 'strike', chain => chain.toggleStrike()),
    format('行内代码', 'code', chain => chain.toggleCode()),
    format('高亮', 'highlight', chain => chain.toggleHighlight()),
    format('上标', 'superscript', chain => chain.unsetSubscript().toggleSuperscript(), { heading: '' }),
    format('下标', 'subscript', chain => chain.unsetSuperscript().toggleSubscript()),
    align('左对齐', 'left', { heading: '' }),
    align('居中对齐', 'center'),
    align('右对齐', 'right'),
    align('两端对齐', 'justify'),
    control('复制 Markdown', { heading: '', disabled: editor.isEmpty, onSelect: copy }),
  ]

  return [
    [
      command('撤销', chain => chain.undo(), {
        icon: PhArrowCounterClockwise,
        disabled: !editor.can().undo(),
      }),
      command('重做', chain => chain.redo(), { icon: PhArrowClockwise, disabled: !editor.can().redo() }),
    ],
    [
      control(level ? msg`标题 ${level}` : '正文', {
        key: 'block',
        icon: PhTextH,
        checked: !!level,
        children: blocks,
      }),
      control('列表', {
        icon: PhListBullets,
        checked: lists.some(({ checked }) => checked),
        children: lists,
      }),
    ],
    [
      format('加粗', 'bold', chain => chain.toggleBold(), { icon: PhTextB }),
      format('斜体', 'italic', chain => chain.toggleItalic(), { icon: PhTextItalic }),
      format('下划线', 'underline', chain => chain.toggleUnderline(), { icon: PhTextUnderline }),
      control('链接', {
        icon: PhLink,
        checked: editor.isActive('link'),
        onSelect: () => editLink(editor, context.sourcePath),
      }),
    ],
    [
      format('引用', 'blockquote', chain => chain.toggleBlockquote(), { icon: PhQuotes }),
      format('代码块', 'codeBlock', chain => chain.toggleCodeBlock(), { icon: PhCodeBlock }),
    ],
    [
      control('插入', { icon: PhPlus, children: inserts }),
      ...(editor.isActive('table') ? [control('表格', { icon: PhTable, children: table })] : []),
      control('更多格式', { children: more }),
    ],
  ]
}
