import { hasUrlScheme } from '#contracts/workspace/workspace-path'
import { translateUi } from '#renderer/i18n'
import { askName } from '#renderer/kit'
import { codec, type RichEditor } from './use-rich-editor.ts'

export async function editLink(editor: RichEditor, documentPath: string) {
  const href = await askName({
    title: translateUi('链接'),
    label: translateUi('输入链接地址，留空可移除链接'),
    confirm: translateUi('确定'),
    name: editor.getAttributes('link').href ?? '',
    longest: 4096,
    optional: true,
    refuse: link =>
      isLink(link, documentPath) ? undefined : translateUi('请输入网址或工作区内的相对文件路径'),
  })
  if (href === undefined || editor.isDestroyed || !editor.isEditable) return
  const chain = editor.chain().focus().extendMarkRange('link')
  // `setLink` takes a path with a folder for a host without a scheme, and refuses it
  ;(href ? chain.setMark('link', { href }) : chain.unsetLink()).run()
}

function isLink(link: string, documentPath: string) {
  try {
    return (
      !link ||
      /^(https?:\/\/|mailto:)\S+$/i.test(link) ||
      Boolean(codec.resolveMarkdownPath(link, documentPath))
    )
  } catch {
    return false
  }
}

export async function insertImageByAddress(editor: RichEditor) {
  const isForeign = (address: string) => hasUrlScheme(address) && !/^https?:/i.test(address)
  const src = await askName({
    title: translateUi('插入图片'),
    label: translateUi('输入图片地址'),
    confirm: translateUi('插入'),
    longest: 4096,
    refuse: address => (isForeign(address) ? translateUi('请输入图片网址或工作区内的相对路径') : undefined),
  })
  if (src && !editor.isDestroyed && editor.isEditable) editor.chain().focus().setImage({ src }).run()
}
