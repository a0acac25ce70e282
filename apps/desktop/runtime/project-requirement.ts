import { accountApi, accountChangesApi, cloudAccountApi, signInApi } from '#contracts/api/account'
import { feedbackApi } from '#contracts/api/feedback'
import { libraryApi } from '#contracts/api/library'
import { mcpAccessApi } from '#contracts/api/mcp'
import { modelSignInApi } from '#contracts/api/model-sign-in'
import { projectsApi } from '#contracts/api/projects'
import { serviceApi } from '#contracts/api/service'

/** What these answer belongs to an account, to this device or to the service. */
const withoutProject = [
  ...[accountApi, accountChangesApi, cloudAccountApi, signInApi, modelSignInApi, mcpAccessApi],
  ...[projectsApi, serviceApi, feedbackApi, libraryApi],
]
const paths = [
  ...withoutProject.flatMap(api => Object.values(api)).map(({ path }) => path.split('/:')[0]),
  ...['/api/imagine/email/config', '/api/imagine/error-explanation', '/api/catalog'], // not asked by our page
]
const needsNone = new RegExp(`^(${paths.join('|')})(/|$)`)

/** Whether a path works on the request's project. */
export const requiresDesktopProject = (pathname: string) => !needsNone.test(pathname)
