const withoutProject = new Set([
  '/api/desktop/status',
  '/api/desktop/login',
  '/api/desktop/logout',
  '/api/desktop/oauth/config',
  '/api/desktop/oauth/start',
  '/api/desktop/oauth/complete',
  '/api/desktop/oauth/cancel',
  '/api/desktop/model-oauth/start',
  '/api/desktop/model-oauth/poll',
  '/api/desktop/model-oauth/input',
  '/api/desktop/model-oauth/cancel',
  '/api/desktop/model-oauth/accounts',
  '/api/desktop/model-oauth/remove-account',
  '/api/imagine/session',
  '/api/imagine/logout',
  '/api/imagine/config',
  '/api/imagine/announcements',
  '/api/imagine/email/config',
  '/api/imagine/email/request-code',
  '/api/imagine/email/verify-code',
  '/api/imagine/password/reset',
  '/api/imagine/workspace/projects',
  '/api/imagine/workspace/projects/unfinished',
  '/api/imagine/workspace/projects/open',
  '/api/imagine/workspace/projects/rename',
  '/api/imagine/workspace/projects/remove',
  '/api/imagine/image',
  '/api/imagine/mcp',
  '/api/library/items',
  '/api/library/catalog',
  '/api/catalog',
  '/api/prompts',
  '/health',
])

/** These need none themselves, nor does any path below them. */
const treesWithoutProject = [
  '/api/imagine/ledger',
  '/api/imagine/feedback',
  '/api/imagine/password',
  '/api/imagine/profile',
  '/api/imagine/error-explanation',
  '/api/library/videos',
]

/** Whether a path works on the request's project. */
export function requiresDesktopProject(pathname: string) {
  return (
    !withoutProject.has(pathname) &&
    !treesWithoutProject.some(tree => pathname === tree || pathname.startsWith(`${tree}/`))
  )
}
