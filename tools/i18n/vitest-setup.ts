import { joinTranslations } from './catalogs.ts'

/** Tests read the same catalog as the app. */
export const setup = () => joinTranslations(process.cwd())
