/*
 * Hands out the script of one plug-in as a named file, once its kind, name and size have been
 * checked.
 */
import { failure } from '#contracts/errors'
import { MAX_PLUGIN_BYTES } from '#contracts/plugins/plugin-script'
import type { WorkspaceFiles } from '#workspace-core/file-types'
import { assertPluginName, openPluginShelf } from './plugin-shelf.ts'
import type { TrustedScripts } from './trusted-scripts.ts'

/** A plug-in's script as it was installed, for another project or another user. */
export async function exportPlugin(
  files: WorkspaceFiles,
  trusted: TrustedScripts,
  type: unknown,
  asked: unknown,
) {
  // This comes first because the kind decides both the name rule and the folder that is read.
  if (type !== 'node' && type !== 'ext') throw failure('导出类型无效')
  const name = assertPluginName(type, asked)
  const bytes = await openPluginShelf(type, files, trusted).script(name)
  if (!bytes.length) throw failure('插件脚本为空，无法导出', 404)
  // A script of exactly the largest size still passes.
  if (bytes.length > MAX_PLUGIN_BYTES) throw failure('插件脚本超过 20 MB，无法导出', 413)
  return { fileName: `${name}.umd.js`, bytes }
}
