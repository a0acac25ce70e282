import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import { isDesktopApp } from '#renderer/local-files'

/** Where the app's server answers a question about a sound; nothing for a sound that is no file of the project. */
export function analysisAddress(src: string, question: Record<string, number>) {
  const url = URL.parse(src, location.href)
  if (!isDesktopApp() || url?.origin !== location.origin || url.pathname !== WORKSPACE_FILE_ROUTE) return
  for (const [name, value] of Object.entries(question)) url.searchParams.set(name, String(value))
  return url.pathname + url.search
}
