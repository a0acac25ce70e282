import type { AppManifest } from '#host/updates/app-manifest'

/** What a build is told of its maker. */
export type BuildSettings = Pick<AppManifest, 'desktopBuild' | 'webOrigin'> & {
  maker: string
  copyright: string
}

export function readBuildSettings(env: NodeJS.ProcessEnv, fallbackOrigin: string): BuildSettings {
  const desktopBuild = Number(env.QUOR_DESKTOP_BUILD || 1)
  if (!Number.isSafeInteger(desktopBuild) || desktopBuild < 1)
    throw new Error('QUOR_DESKTOP_BUILD is a whole number above 0.')
  const origin = env.VITE_WEBSITE_ORIGIN || fallbackOrigin
  if (URL.parse(origin)?.origin !== origin || !origin.startsWith('https://'))
    throw new Error('VITE_WEBSITE_ORIGIN is an origin such as https://quorvex.example, without a path.')
  const maker = env.QUOR_MAKER || 'Quorvex'
  return {
    desktopBuild,
    webOrigin: origin,
    maker,
    copyright: env.QUOR_COPYRIGHT || `Copyright © ${new Date().getFullYear()} ${maker}`,
  }
}
