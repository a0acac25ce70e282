import { translate } from '#runtime-core/translation'
import type { Shell, ShellWindow, WindowOptions } from '#shell/shell'
import { projectFileOfUrl } from './project-file-menu.ts'

type Access = Required<Pick<WindowOptions, 'origin' | 'cookie'>>

/** Shows an address of the local server in a window without the bridge. */
export async function openPreview(shell: Shell, parent: ShellWindow, access: Access, url: string) {
  const name = await fileNameOf(url, access)
  const titled = () => (name ? `${name} · ${translate('Quorvex')}` : translate('Quorvex · 预览'))
  const bounds = { width: 1080, height: 760 }
  const preview = await shell.openWindow({
    ...access,
    parent,
    bounds,
    title: titled(),
    background: '#0b0b0c',
  })
  // the browser calls a picture or a film after its address, and does so again when it knows the size
  for (const event of ['committed', 'loaded', 'titleChanged'] as const)
    preview.page.on(event, () => preview.setTitle(titled()))
  await preview.page.load(url)
}

/** What the asset library calls the project file behind an address. */
async function fileNameOf(url: string, { origin, cookie }: Access) {
  if (!projectFileOfUrl(url, origin)) return ''
  const { headers } = await fetch(url, {
    method: 'HEAD',
    headers: { cookie: `${cookie.name}=${cookie.value}` },
  })
  return decodeURIComponent(headers.get('x-quor-display-name') ?? '')
}
