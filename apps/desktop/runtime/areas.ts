import type { Area } from '#runtime-core/http/routes'
import { createAccountArea } from './areas/account.ts'
import { createAgentArea } from './areas/agent.ts'
import { createAssetsArea } from './areas/assets.ts'
import { createDeviceFilesArea } from './areas/device-files.ts'
import { createDirectorArea } from './areas/director.ts'
import { createFilesArea } from './areas/files.ts'
import { createGenerationArea } from './areas/generation.ts'
import { createHealthArea } from './areas/health.ts'
import { createLibraryArea } from './areas/library.ts'
import { createMcpArea } from './areas/mcp.ts'
import { createMediaArea } from './areas/media.ts'
import { createModelSignInArea } from './areas/model-sign-in.ts'
import { createModelsArea } from './areas/models.ts'
import { createPluginsArea } from './areas/plugins.ts'
import { createProjectsArea } from './areas/projects.ts'
import { createSettingsArea } from './areas/settings.ts'
import type { RuntimeServices } from './services.ts'

/** The subjects of the local server, in the order in which they are offered a request. */
export const areas: Array<(services: RuntimeServices) => Area> = [
  createHealthArea,
  createAccountArea,
  createSettingsArea,
  createProjectsArea,
  createFilesArea,
  createAssetsArea,
  createPluginsArea,
  createDeviceFilesArea,
  createModelsArea,
  createModelSignInArea,
  createMediaArea,
  createGenerationArea,
  createLibraryArea,
  createDirectorArea,
  createMcpArea,
  createAgentArea,
]
