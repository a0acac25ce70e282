import { joinTranslations } from './catalogs.ts'
import { writeTraditionalChinese } from './traditional-chinese.ts'

/** Writes the catalogs that are made of others: English from its many files, traditional from simplified Chinese. */
export function joinCatalogs(root: string) {
  joinTranslations(root)
  writeTraditionalChinese(root)
}
