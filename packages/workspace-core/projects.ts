import { randomBytes } from 'node:crypto'
import { failure } from '#contracts/errors'

const PROJECT_NAME_MAX = 40

export const newProjectId = () => randomBytes(12).toString('hex')

/** Ids become folder names; neither "_" nor "." can begin one, so they never meet the app's own folders. */
export function projectId(value: unknown) {
  const id = String(value ?? '').trim()
  if (!/^[a-z\d][\w-]{0,63}$/i.test(id)) throw failure('项目 id 无效')
  return id
}

export function cleanProjectName(value: unknown) {
  const name = String(value ?? '').trim()
  if (!name) throw failure('项目名称不能为空')
  if ([...name].length > PROJECT_NAME_MAX) throw failure('项目名称不能超过 40 个字符')
  if (/[\0-\x1f\x7f]/.test(name)) throw failure('项目名称无效')
  return name
}
