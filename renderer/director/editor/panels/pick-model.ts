import type { EditorHost } from '#renderer/director/model/editor-host'
import { GLB_TYPE } from '#renderer/director/stage/glb'
import { pickFiles } from '#renderer/kit'

export async function pickModel(host: EditorHost) {
  const [file] = await pickFiles({ accept: `.glb,${GLB_TYPE}`, multiple: false })
  if (file) await host.addExternalFile(file)
}
