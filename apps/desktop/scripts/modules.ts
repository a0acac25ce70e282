import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import ts from 'typescript'

const compilerOptions: ts.CompilerOptions = {
  target: ts.ScriptTarget.ESNext,
  module: ts.ModuleKind.ESNext,
  verbatimModuleSyntax: true,
  rewriteRelativeImportExtensions: true,
}

/**
 * Writes the modules that the entries lead to as JavaScript, folder for folder, and answers the packages that they
 * import. So no test gets in, and nothing that only the page uses.
 */
export function translateModules(root: string, entries: string[], target: string): Set<string> {
  const packages = new Set<string>()
  const files = new Set(entries.map(entry => join(root, entry)))
  for (const file of files) {
    const source = readFileSync(file, 'utf8')
    const { outputText } = ts.transpileModule(source, { compilerOptions, fileName: file })
    const written = join(target, relative(root, file)).replace(/\.ts$/, '.js')
    mkdirSync(dirname(written), { recursive: true })
    writeFileSync(written, outputText)

    for (const name of importsOf(outputText)) {
      if (name.startsWith('.')) files.add(join(dirname(file), name.replace(/\.js$/, '.ts')))
      else if (name.startsWith('#')) files.add(fileURLToPath(import.meta.resolve(name)))
      else if (!name.startsWith('node:')) packages.add(/^(@[^/]+\/)?[^/]+/.exec(name)![0])
    }
    for (const [, name = ''] of source.matchAll(/new URL\('\.\/([\w.-]+)', import\.meta\.url\)/g))
      cpSync(join(dirname(file), name), join(dirname(written), name))
  }
  return packages
}

/** What a module imports at once, later, or as the file of a thread. */
function importsOf(script: string) {
  const { importedFiles } = ts.preProcessFile(script, true, true)
  const threads = script.matchAll(/import\.meta\.resolve\('(#[\w/-]+)'\)/g)
  return [...importedFiles.map(({ fileName }) => fileName), ...threads.map(([, name = '']) => name)]
}
