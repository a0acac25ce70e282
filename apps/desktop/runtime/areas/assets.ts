/*
 * Connects the page's asset and character routes to the workspace. Names and tags go straight to
 * files, while characters go through one object built over the same store and files. Entries under
 * apiRoutes get their input already read; those under passedOn read the request themselves.
 */
import { Characters } from '#adapters/workspace/characters'
import { assetNamesApi, assetTagsApi } from '#contracts/api/assets'
import { charactersApi } from '#contracts/api/characters'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { Area } from '#runtime-core/http/routes'
import { apiRoutes, passedOn } from '#runtime/api-routes'
import { type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** Names and tags of the project's assets, and the characters of all projects. */
export function createAssetsArea({ store, files }: RuntimeServices): Area {
  const characters = new Characters(store, files)
  // Serves both change and assign below, so the body alone tells them apart.
  const changeTags = async ({ request, helpers }: RouteCall) =>
    files.changeAssetTags('', (await helpers.readJson(request)) as JsonRecord)

  return {
    handle: routeTable({
      ...apiRoutes(assetNamesApi, { rename: given => files.renameAsset('', given) }),
      ...passedOn(assetTagsApi, {
        list: async () => ({ tags: await files.assetTagCatalog('') }),
        change: changeTags,
        assign: changeTags,
      }),
      ...apiRoutes(charactersApi, {
        list: () => characters.list(),
        // Each action is awaited, so ok is sent only after the work is done. An unknown action
        // ends in 400 instead of passing for a success.
        async change({ action, projectId, id, name }) {
          if (action === 'rename') await characters.rename(projectId, id, name)
          else if (action === 'delete') await characters.remove(projectId, id)
          else if (action === 'setAside') await characters.setAside(projectId)
          else throw failure('请求格式无效', 400)
          return { ok: true }
        },
      }),
    }),
  }
}
