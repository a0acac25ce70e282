/*
 * Keeps the folder, the name check and the messages of each kind of plug-in in one table. Code
 * such as the shelf picks an entry by kind and then works the same way for both, so a key added to
 * one entry belongs in the other as well.
 */
import { msg } from '#contracts/i18n/message'
import { validExtName } from '#contracts/plugins/file-extension'
import { validNodeName } from '#contracts/plugins/node-plugin'

/** What differs between the two kinds of plug-in: where they lie, what they may be called, and their texts. */
export const pluginKinds = {
  node: {
    folder: 'nodes',
    isName: validNodeName,
    script: '节点脚本',
    // Gives a message that isn't translated yet; the shelf translates it before handing it to the
    // version check.
    titled: (name: string) => msg`节点「${name}」`,
    nameRule: '节点名必须是字母开头、仅含字母数字的小驼峰',
    badName: '节点名无效',
    missing: '节点插件不存在',
    damaged: '节点插件清单无法读取或格式无效，请检查后重试',
    empty: '节点脚本不能为空',
    tooLarge: '节点脚本不能超过 20 MB',
    webPage: '这个文件是网页而不是节点脚本，请上传构建生成的 .umd.js',
    foreign: '这个文件不是节点插件，请上传构建生成的 .umd.js',
    // The name found in the file comes first and the expected one second. Both are strings, so the
    // type check wouldn't notice a swap.
    otherName: (found: string, name: string) =>
      msg`文件里导出的是节点「${found}」，与文件名「${name}」不一致，请改成一致的名称`,
  },
  ext: {
    folder: 'ext',
    isName: validExtName,
    script: '扩展脚本',
    titled: (id: string) => msg`文件扩展「${id}」`,
    nameRule: '扩展名必须是 ext- 加小驼峰名称，最多 96 个字符',
    badName: '扩展名无效',
    missing: '文件扩展不存在',
    damaged: '文件扩展清单无法读取或格式无效，请检查后重试',
    empty: '扩展脚本不能为空',
    tooLarge: '文件扩展不能超过 20 MB',
    webPage: '这个文件是网页而不是扩展脚本，请上传构建生成的 .umd.js',
    foreign: '这个文件不是文件扩展，请上传构建生成的 .umd.js',
    otherName: (found: string, id: string) =>
      msg`文件里导出的是扩展「${found}」，与扩展 ID「${id}」不一致，请改成一致的名称`,
  },
}
