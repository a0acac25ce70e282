import { recordOf, recordsOf, type JsonRecord } from '#contracts/json'

/** What the header of a file viewer says of it. */
export type ExtMetadata = {
  id: string
  displayName: string
  icon: string
  /** Suffixes of the files that it opens, without the dot. */
  extensions: string[]
  resourceKind: 'file' | 'canvasNode'
  /** It edits text. */
  text?: boolean
  version: string
  readme: string
  author: string
  configRules: ExtFormRule[]
}

/** A row of the list of file viewers. One whose script can't be read has a `loadError`, and none of its header. */
export type FileExtensionDescriptor = Partial<ExtMetadata> &
  Pick<ExtMetadata, 'id' | 'displayName' | 'version' | 'author' | 'configRules'> & {
    /** The id again. */
    name: string
    config: JsonRecord
    enabled: boolean
    builtin: boolean
    /** The script isn't the one that the user has agreed to. It doesn't run, so the viewer is off. */
    changed: boolean
    /** Of its script; empty for those that come with the app. */
    url: string
    loadError?: string
  }

/** A part of a viewer's form of settings, as its author wrote it: `type`, `field`, `title`, `value`, `props` … */
export type ExtFormRule = JsonRecord

/** A rule that stands for a setting. */
export type ExtFormField = {
  field: string
  type: unknown
  title: string
  default: unknown
  props: JsonRecord
  /** The choices of a list. */
  options: unknown
}

export const validExtName = (name: unknown): name is string =>
  typeof name === 'string' && name.length <= 96 && /^ext-[a-z][a-zA-Z\d]*$/.test(name)

export const isExtSuffix = (suffix: unknown): suffix is string =>
  typeof suffix === 'string' && /^[a-z\d]+$/.test(suffix)

export const isExtIcon = (icon: unknown): icon is string =>
  typeof icon === 'string' &&
  (icon === '' ||
    /^data:image\/(?:svg\+xml|png|jpeg|webp|gif|avif)(?:;[^,]*)?,/i.test(icon) ||
    /^https?:$/.test(URL.parse(icon)?.protocol ?? ''))

/** The settings of a form, wherever its rules nest them. */
export function extFormFields(rules: unknown): ExtFormField[] {
  return recordsOf(rules).flatMap(rule => [
    ...(typeof rule.field === 'string' && rule.field ? [fieldOf(rule.field, rule)] : []),
    ...extFormFields(rule.children),
    ...recordsOf(rule.control).flatMap(control => extFormFields(control.rule)),
  ])
}

function fieldOf(field: string, { type, title, value, options, props: declared }: ExtFormRule): ExtFormField {
  const props = recordOf(declared)
  return {
    field,
    type,
    title: typeof title === 'string' && title ? title : field,
    default: 'defaultValue' in props ? props.defaultValue : value,
    props,
    options,
  }
}
