import { loadPluginLibraries, pageGlobal } from '#renderer/plugin-host'

/** Offers `quorvexNodeHost` and `quorvexNodes`, before the first script that needs them runs. */
export async function loadNodeExtraHost() {
  const [libraries, { nodeExtraHost }] = await Promise.all([
    loadPluginLibraries(),
    import('./node-extra-host.ts'),
  ])
  Object.assign(pageGlobal('quorvexNodeHost'), libraries, nodeExtraHost)
  pageGlobal('quorvexNodes')
}
