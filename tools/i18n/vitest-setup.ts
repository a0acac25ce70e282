import { joinCatalogs } from './join-catalogs.ts'

/** Tests read the same catalogs as the app. */
export const setup = () => joinCatalogs(process.cwd())
