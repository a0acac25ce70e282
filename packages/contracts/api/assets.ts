import type { AssetTag } from '#contracts/workspace/asset-tags'
import { get, post, text } from './endpoint.ts'

type RenamedFile = {
  path: string
  revision: string
  displayName: string
  originalName: string
  nameRevision: string
}

export const assetNamesApi = {
  /** What the asset library calls a file. The revisions are those that the user has seen. */
  rename: post('/api/imagine/workspace/asset-name', {
    path: text,
    revision: text,
    nameRevision: text,
    displayName: text,
  }).gives<RenamedFile>(),
}

type TagChange = { operation: 'create' | 'rename' | 'remove'; id?: string; label?: string }
/** All tags that the file has from now on, by their ids. */
type FileTags = { operation: 'assign'; path: string; revision: string; tagRevision: string; tags: string[] }
type TaggedFile = { path: string; revision: string; tags: string[]; tagRevision: string }

const TAGS = '/api/imagine/workspace/asset-tags'

/** The project's tags. Its two kinds of changes go one way, and have answers of their own. */
export const assetTagsApi = {
  list: get(TAGS).gives<{ tags: AssetTag[] }>(),
  change: post(TAGS).takes<TagChange>().gives<{ tags: AssetTag[] }>(),
  assign: post(TAGS).takes<FileTags>().gives<TaggedFile>(),
}
