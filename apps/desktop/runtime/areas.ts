import type { Area } from '#runtime-core/routes'
import { createAccountArea } from './areas/account.ts'
import { createHealthArea } from './areas/health.ts'
import { createSettingsArea } from './areas/settings.ts'
import type { RuntimeServices } from './services.ts'

/** The subjects of the local server, in the order in which they are offered a request. */
export const areas: Array<(services: RuntimeServices) => Area> = [
  createHealthArea,
  createAccountArea,
  createSettingsArea,
]
