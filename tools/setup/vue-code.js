import { createRequire } from 'node:module'
import { resolve } from 'node:path'
import ts from 'typescript'
import tseslint from 'typescript-eslint'

/**
 * With these two, a rule that needs types reads a component as `vue-tsc` does: as TypeScript that holds its script and
 * what its template evaluates. What is found there is told by its place in the component.
 */
export const vueCode = {
  meta: { name: 'vue-code' },
  preprocess: (_text, path) => [allComponents().program.getSourceFile(path).text],
  postprocess: ([messages], path) =>
    messages.map(({ ruleId, severity, fatal, message, line, column }) => {
      const place = placeInComponent(path, { line: line - 1, character: column - 1 })
      return { ruleId, severity, fatal, message, line: place.line + 1, column: place.character + 1 }
    }),
}
export const vueCodeParser = {
  meta: { name: 'vue-code-parser' },
  parseForESLint: (text, options) =>
    tseslint.parser.parseForESLint(text, { ...options, programs: [allComponents().program] }),
}

let opened
/** It takes a while, so only who reads a component waits for it. */
const allComponents = () => (opened ??= openComponents())

function openComponents() {
  const requireOfChecker = createRequire(import.meta.resolve('vue-tsc/package.json'))
  const { proxyCreateProgram } = requireOfChecker('@volar/typescript')
  const { createParsedCommandLine, createVueLanguagePlugin } = requireOfChecker('@vue/language-core')

  const { options, vueOptions, raw } = createParsedCommandLine(ts, ts.sys, resolve('tsconfig.json'))
  options.allowNonTsExtensions = true // for components that no script imports
  let language
  const createProgram = proxyCreateProgram(ts, ts.createProgram, () => ({
    languagePlugins: [createVueLanguagePlugin(ts, options, vueOptions, path => path)],
    setup: created => void (language = created),
  }))
  const rootNames = ts.sys.readDirectory(process.cwd(), ['.vue', '.d.ts'], undefined, raw.include)
  const program = createProgram({ rootNames, options, host: ts.createCompilerHost(options, true) })
  return { program, language }
}

/** The TypeScript follows blanks, which are as long as the component and have its lines. */
function placeInComponent(path, { line, character }) {
  const { program, language } = allComponents()
  const file = program.getSourceFile(path)
  const component = language.scripts.get(file.fileName)
  const { root, languagePlugin } = component.generated
  const { code } = languagePlugin.typescript.getServiceScript(root)
  const map = language.maps.get(code, component)
  const begin = file.getPositionOfLineAndCharacter(line, character) - component.snapshot.getLength()
  // an expression of the template may begin with a bracket that isn't the component's
  for (let offset = begin; offset < code.snapshot.getLength(); offset++)
    for (const [place] of map.toSourceLocation(offset)) return file.getLineAndCharacterOfPosition(place)
  return { line: 0, character: 0 }
}
