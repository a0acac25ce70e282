/*
 * Builds the tools that answer from the app's own services: projects, characters, generation
 * tasks, account state, trash and asset metadata. Arguments arrive loosely typed, so they are
 * converted and brought into range here before a service sees them, and long records are shortened
 * on the way out. Generation lists and asset metadata work on the project that projectNow gives,
 * while characters and trash span projects. Changes to assets carry revisions and an account guard
 * down to the files layer.
 */
import { isCharacter, readCharacterFile } from '#adapters/workspace/characters'
import type { ExecutableAgentTool } from '#contracts/agent/tool-definition'
import type { Project } from '#contracts/api/projects'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import { mapAsync } from '#contracts/sequential'
import { projectNow } from '#runtime-core/http/request-project'
import type { ToolServices } from '#runtime/services'
import { assertToolMayRead } from '#workspace-core/tools/tool-workspace-files'
import { createWorkspaceCatalogTools } from './catalog-tools.ts'
import { PROJECT_TOOL_TEXTS as TOOLS } from './tool-texts.ts'
import { agentTaskSummary, clipForAgent, missingPath, pageOf, wholeNumber } from './tool-values.ts'

/**
 * One usable model is enough. A model without the configured or paused fields counts as usable,
 * while an empty array or a value that is no array gives false.
 */
const offers = (models: unknown) =>
  Array.isArray(models) && models.some(model => model?.configured !== false && !model?.paused)

/** What outside agents may ask of the app's stores, without a page. */
export function createStoreTools(services: ToolServices): ExecutableAgentTool[] {
  const { store, toolFiles, tasks, cloud, trash } = services
  const { files } = toolFiles

  // Watching starts when this is called, and the returned function throws once the account
  // differs. Call it before the first await, or a switch during earlier reads goes unnoticed.
  function accountGuard() {
    const isSame = cloud.watchAccount()
    return () => {
      if (!isSame()) throw failure('账号已切换，请重新读取', 409)
    }
  }

  async function charactersOf({ id: projectId, name: projectName }: Project): Promise<JsonRecord[]> {
    // one project without a readable library doesn't hide the others
    const { items } = await readCharacterFile(files, projectId).catch(() => ({ items: [] }))
    // The project fields are spread last so that they win over fields of the same name in a stored
    // character.
    return items
      .filter(isCharacter)
      .map(item => ({ ...(clipForAgent(item) as JsonRecord), projectId, projectName }))
  }

  // Every action loads the tag catalogue, but only rename and setTags need a path, so listTags
  // returns before the path checks.
  async function assetMetadata(args: JsonRecord) {
    const guard = accountGuard()
    const { id: project } = await store.project(projectNow())
    const catalogue = await files.assetTagCatalog(project)
    if (args.action === 'listTags') return { tags: catalogue }
    const path = String(args.path ?? '').trim()
    if (!path) throw missingPath()
    assertToolMayRead(path)
    const current = await files.stat(path, project)
    // A revision passed by the agent ties the change to the version it has seen; without one, the
    // version just looked up is used.
    const file = { path, revision: String(args.revision || current.revision) }

    if (args.action === 'rename') {
      const { nameRevision, displayName } = args
      // Unlike tagRevision below, a missing nameRevision isn't looked up here: the agent must have
      // listed the asset first.
      if (typeof nameRevision !== 'string' || !nameRevision)
        throw failure('缺少 nameRevision：先用 workspaceFiles 的 list 读取该素材的 nameRevision')
      return files.renameAsset(project, { ...file, nameRevision, displayName }, guard)
    }
    if (args.action !== 'setTags') throw failure('不支持的操作；可用动作：listTags、rename、setTags')
    if (!Array.isArray(args.tags)) throw failure('缺少 tags：传入标签 id 或名称的数组')
    // Ids are tried across the whole catalogue before labels, so a text that is one tag's id and
    // another's label means the id. An unknown tag throws before anything is changed.
    const tags = args.tags.map(String).map(tag => {
      const found =
        catalogue.find(({ id }) => id === tag) ??
        catalogue.find(({ label }) => label.toLowerCase() === tag.toLowerCase())
      if (!found) throw failure(msg`没有这个标签：${tag}；先用 assetMetadata 的 listTags 查看可用标签`)
      return found.id
    })
    // Only null or undefined causes the extra listing; any other value goes through as given.
    const tagRevision =
      args.tagRevision ?? (await files.list(project)).find(entry => entry.path === path)?.tagRevision
    // Two inputs can resolve to one tag, hence the Set: with tag t1 labelled "Hero", the inputs
    // "hero" and "t1" assign t1 once.
    return files.changeAssetTags(
      project,
      { operation: 'assign', ...file, tags: [...new Set(tags)], tagRevision },
      guard,
    )
  }

  return [
    ...createWorkspaceCatalogTools(services),
    {
      ...TOOLS.listCharacters,
      async execute(args) {
        const all = await store.projects()
        // An id that matches no project leaves this empty. The search then covers all projects,
        // and ignoredProjectId tells the agent so.
        const named = all.filter(({ id }) => id === args.projectId)
        const query = String(args.query ?? '')
          .trim()
          .toLowerCase()
        // Dates that can't be parsed become 0 and therefore sort last.
        const timeOf = ({ updatedAt, createdAt }: JsonRecord) =>
          Date.parse(String(updatedAt ?? createdAt)) || 0
        // Filtering and sorting run over the characters of all chosen projects before paging, so
        // total counts matches and offsets follow one common order. An empty query matches every
        // name.
        const characters = (await mapAsync(named.length ? named : all, charactersOf))
          .flat()
          .filter(({ name }) => String(name).toLowerCase().includes(query))
          .sort((one, other) => timeOf(other) - timeOf(one))
        return {
          ...pageOf(characters, args),
          ...(!!args.projectId && !named.length && { ignoredProjectId: true }),
        }
      },
    },
    {
      ...TOOLS.listGenerationHistory,
      async execute(args) {
        // The corrected numbers come after the spread so that they replace the raw ones: a limit
        // of 500 becomes 50, and a page of -2 becomes 1.
        const asked = {
          ...args,
          page: wholeNumber(args.page, 1, 1),
          limit: wholeNumber(args.limit, 20, 1, 50),
        }
        const { items, page, limit, total } = await tasks.history(projectNow(), asked)
        return { items: items.map(agentTaskSummary), page, limit, total }
      },
    },
    {
      ...TOOLS.listPendingGenerations,
      async execute({ limit }) {
        const items = (await tasks.pending(projectNow(), wholeNumber(limit, 50, 1, 100))).map(
          agentTaskSummary,
        )
        // count is the size of this answer, which the limit may have cut, not the number of all
        // pending tasks.
        return { projectId: projectNow(), items, count: items.length }
      },
    },
    {
      ...TOOLS.getAccountStatus,
      async execute(_, { signal }) {
        // When the request fails, the three abilities are left out altogether, so an agent can
        // tell "unknown" from "no". The sign-in fields are still given.
        const config = (await cloud.json('/api/imagine/config', { signal }).catch(() => undefined)) as
          JsonRecord | undefined
        return {
          signedIn: !!cloud.account,
          expired: cloud.authenticationExpired,
          points: cloud.session?.user.points ?? undefined,
          ...(config && {
            canGenerateImage: offers(config.models),
            canGenerateVideo: offers(config.videoModels),
            canGenerateText: config.textEnabled !== false && offers(config.textModels),
          }),
        }
      },
    },
    {
      ...TOOLS.listTrash,
      async execute(args) {
        // Paging comes first, so project names are looked up for at most 200 rows.
        const page = pageOf(await trash.list(), args)
        return {
          ...page,
          items: await mapAsync(page.items, async row => ({
            ...row,
            projectName: await store.projectLabel(row.projectId),
          })),
        }
      },
    },
    { ...TOOLS.assetMetadata, execute: assetMetadata },
    {
      ...TOOLS.createProject,
      async execute(args) {
        accountGuard()()
        const { id, name } = await store.createProject(args.name)
        return { id, name, opened: false }
      },
    },
    { ...TOOLS.restoreTrash, execute: ({ id }, { signal }) => trash.restore(String(id), signal) },
  ]
}
