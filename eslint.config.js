import { readdirSync } from 'node:fs'
import { builtinModules } from 'node:module'
import tseslint from 'typescript-eslint'
import vue from 'eslint-plugin-vue'

/**
 * Who may import whom. Each room is a folder with a name in the `imports` map of package.json; what a row
 * doesn't list is refused. Rooms also import their own files.
 */
const rooms = {
  'packages/contracts': { name: 'contracts', pure: true, may: [] },
  'packages/creative-core': { name: 'creative-core', pure: true, may: ['contracts'] },
  'packages/director-document': { name: 'director-document', pure: true, may: ['contracts'] },
  'packages/runtime-core': { name: 'runtime-core', may: ['contracts'] },
  'packages/workspace-core': { name: 'workspace-core', may: ['contracts', 'creative-core', 'runtime-core'] },
  'packages/cloud-client': { name: 'cloud-client', may: ['contracts', 'creative-core', 'runtime-core'] },
  'packages/media-core': { name: 'media-core', may: ['contracts', 'creative-core', 'runtime-core'] },
  'packages/agent-core': { name: 'agent-core', may: ['contracts', 'creative-core', 'runtime-core'] },
  'packages/director-core': {
    name: 'director-core',
    may: ['contracts', 'creative-core', 'director-document', 'runtime-core'],
  },
  'apps/desktop/adapters': { name: 'adapters', may: ['packages'] },
  'apps/desktop/runtime': { name: 'runtime', may: ['packages', 'adapters'] },
  'apps/desktop/shell': { name: 'shell', may: ['contracts'] },
  'apps/desktop/host': { name: 'host', may: ['packages', 'shell', 'runtime/index'] },
  'apps/mcp-bridge': { name: 'mcp-bridge', may: ['contracts'] },
  renderer: { name: 'renderer', may: ['contracts', 'creative-core', 'director-document'] },
}

/**
 * What pure rooms may use beside the language itself: Node and the page have it alike. `globalThis`, which would lead
 * to everything else, is refused.
 */
const sharedGlobals = Object.fromEntries(
  [
    ...['AbortController', 'AbortSignal', 'URL', 'URLSearchParams', 'TextDecoder', 'TextEncoder'],
    ...['crypto', 'setTimeout', 'clearTimeout', 'structuredClone'],
    'NodeJS', // the types of its namespace
  ].map(name => [name, 'readonly']),
)

const packages = Object.keys(rooms)
  .filter(folder => folder.startsWith('packages/'))
  .map(folder => rooms[folder].name)
const everyRoom = [...Object.values(rooms).map(room => room.name), 'scripts', 'tools', 'tests']
const climbing = {
  regex: '^\\.\\./',
  message: 'Reach other folders by name (the imports map of package.json).',
}

/** `no-restricted-imports` doesn't look at `import()`, by which whatever is large comes in. */
const lazyImports = {
  meta: { schema: false },
  create(context) {
    function check({ source }) {
      const refusal = context.options.find(({ regex }) => new RegExp(regex).test(source?.value))
      if (refusal) context.report({ node: source, message: refusal.message })
    }
    return { ImportExpression: check, TSImportType: check }
  },
}

/** Imported on plain Node, it downloads itself: one module gets the program and hands it on, others know its types. */
const electron = {
  regex: '^electron$',
  allowTypeImports: true,
  message: 'Only apps/desktop/host/electron-main.ts imports Electron; elsewhere `import type` does.',
}

const refusing = (patterns, { mayStartElectron = false } = {}) => {
  const refused = mayStartElectron ? patterns : [...patterns, electron]
  return {
    'no-restricted-imports': ['error', { patterns: refused }],
    'house/lazy-imports': ['error', ...refused],
  }
}

/**
 * Folders that are finished and tested, but that no screen of the app uses. They import the room around them, and only
 * tests and tools import them, so that nothing of them is loaded with the app. It may know one door, if there is one.
 */
const fences = {
  'renderer/scene-engine/complete': { regex: '^(#renderer/scene-engine|\\.)/complete/' },
  'packages/agent-core/file-turns': { regex: '^(#agent-core|\\.)/file-turns/(?!file-turns$)' },
}
const fenceRefusals = folder =>
  Object.entries(fences).flatMap(([fenced, { regex }]) =>
    fenced === folder ? [] : { regex, message: `No screen reaches ${fenced}, and the app leaves it out.` },
  )

/** `folder` is the fence that the files stand in. */
function roomRefusals({ name, pure, may }, folder) {
  const allowed = new Set([name, ...may.flatMap(other => (other === 'packages' ? packages : [other]))])
  const doors = [...allowed].filter(other => other.includes('/'))
  const refused = everyRoom.filter(other => !allowed.has(other))
  const patterns = [
    climbing,
    ...fenceRefusals(folder),
    ...refused.map(other => {
      const door = doors.find(entry => entry.startsWith(`${other}/`))
      const rest = door ? `(?!${door.slice(other.length + 1)}$)` : ''
      return { regex: `^#${other}/${rest}`, message: `The room "${name}" doesn't import "${other}".` }
    }),
  ]
  if (pure || name === 'renderer')
    patterns.push({
      regex: `^(node:|(${builtinModules.join('|')})$)`,
      message: 'This room also runs in the page.',
    })
  return patterns
}

/** Tools reach the project's files through their guard alone. */
const fileStore = [
  { regex: '^#runtime/services$', allowImportNames: ['ToolServices'] },
  { regex: '^#(runtime/open-workspace|(adapters/workspace|workspace-core)/workspace-files)$' },
].map(refusal => ({
  ...refusal,
  message: 'Tools are made from ToolServices, which lacks the store of files.',
}))

/**
 * Areas of the page meet through their index, which the imports map names without a path. Each imports only from
 * those before it.
 */
const pageAreas = [
  'i18n',
  'scope',
  'requests',
  'page',
  'appearance',
  'shortcuts',
  'app-settings',
  'language',
  'media',
  'files',
  'saving',
  'local-files',
  'characters',
  'models',
  'generation',
  'markdown',
  'rich-input',
  'plugin-host',
  'kit',
  'keys',
  'frame',
  'scene-engine',
  'agent-chat',
  'director',
  'documents',
  'library',
  'canvas',
  'settings',
  'studio',
]

const defaultExport = { selector: 'ExportDefaultDeclaration', message: 'Export it by name.' }
const ownAddress = {
  selector: ':matches(Literal[value=/^.api.\\w/], TemplateElement:first-child[value.raw=/^.api.\\w/])',
  message: 'The addresses of our server stand in packages/contracts/api.',
}

const graphLibrary = {
  regex: '^@vue-flow/',
  message: 'Only renderer/canvas/core/graph knows the graph library; import what it gives.',
}

function areaRules(area, refused = [graphLibrary], folder) {
  const patterns = [
    ...refused,
    ...roomRefusals(rooms.renderer, folder),
    ...pageAreas
      .filter(other => other !== area)
      .map(other => ({
        regex: `^#renderer/${other}/`,
        message: `Import "#renderer/${other}", not its insides.`,
      })),
    ...pageAreas.slice(pageAreas.indexOf(area) + 1).map(other => ({
      regex: `^#renderer/${other}$`,
      message: `The area "${area}" comes before "${other}" in pageAreas, and doesn't import it.`,
    })),
  ]
  return refusing(patterns)
}

/** The canvas's floors, from the ground up. Each imports only from itself and from below. */
const canvasFloors = ['core', 'editing', 'node-kit', 'tools', 'nodes', 'workbench', 'app']

function floorRefusals(floor) {
  const above = canvasFloors.slice(canvasFloors.indexOf(floor) + 1)
  return [
    { regex: '^#renderer/canvas$', message: "The canvas doesn't come in by its own door." },
    ...above.map(other => ({
      regex: `^#renderer/canvas/${other}/`,
      message: `The floor "${floor}" doesn't import "${other}", which lies above it.`,
    })),
  ]
}

/** A kind of node imports no other kind. */
const nodeKinds = readdirSync(new URL('renderer/canvas/nodes', import.meta.url))
const otherKinds = kind => ({
  regex: `^#renderer/canvas/nodes/(?!${kind}/)`,
  message: 'What two kinds share lives in node-kit or tools.',
})

export default tseslint.config(
  { ignores: ['node_modules', 'dist', '.build', 'resources/locales'] },
  ...tseslint.configs.recommended,
  ...vue.configs['flat/essential'],
  {
    files: ['**/*.vue'],
    languageOptions: { parserOptions: { parser: tseslint.parser } },
  },
  {
    plugins: { house: { rules: { 'lazy-imports': lazyImports } } },
    rules: {
      ...refusing([climbing]),
      'no-restricted-syntax': ['error', defaultExport],
      '@typescript-eslint/consistent-type-definitions': 'off',
      '@typescript-eslint/no-unused-vars': 'off', // the type checker finds them
      '@typescript-eslint/no-unused-expressions': ['error', { allowTaggedTemplates: true }], // sql`…`
      'vue/multi-word-component-names': 'off',
      'vue/component-definition-name-casing': 'off',
      'vue/no-v-html': 'error',
      'no-empty': 'error',
      eqeqeq: ['error', 'always', { null: 'ignore' }],
    },
  },
  { files: ['**/*.config.{js,ts}', '**/*.vue'], rules: { 'no-restricted-syntax': 'off' } },
  {
    files: ['renderer/**/*.ts'],
    ignores: ['**/*.test.ts'],
    rules: { 'no-restricted-syntax': ['error', defaultExport, ownAddress] },
  },
  {
    files: ['renderer/**/*.vue'],
    rules: {
      'no-restricted-syntax': ['error', ownAddress],
      'vue/no-restricted-syntax': ['error', ownAddress],
    },
  },
  ...Object.entries(rooms).map(([folder, room]) => ({
    files: [`${folder}/**/*.{ts,vue}`],
    rules: refusing(roomRefusals(room)),
  })),
  {
    files: ['apps/desktop/host/electron-main.ts'],
    rules: refusing(roomRefusals(rooms['apps/desktop/host']), { mayStartElectron: true }),
  },
  {
    files: ['apps/desktop/runtime/{agent,mcp}/**/*.ts'],
    // they open the agent's service and answer the page
    ignores: ['apps/desktop/runtime/agent/{agent-api,mention-source,personalization}.ts'],
    rules: refusing([...roomRefusals(rooms['apps/desktop/runtime']), ...fileStore]),
  },
  ...pageAreas.map(area => ({ files: [`renderer/${area}/**/*.{ts,vue}`], rules: areaRules(area) })),
  {
    files: ['renderer/scene-engine/complete/**/*.ts'],
    rules: areaRules('scene-engine', [graphLibrary], 'renderer/scene-engine/complete'),
  },
  {
    files: ['packages/agent-core/file-turns/**/*.ts'],
    rules: refusing(roomRefusals(rooms['packages/agent-core'], 'packages/agent-core/file-turns')),
  },
  ...canvasFloors.map(floor => ({
    files: [`renderer/canvas/${floor}/**/*.{ts,vue}`],
    rules: areaRules('canvas', [graphLibrary, ...floorRefusals(floor)]),
  })),
  ...nodeKinds.map(kind => ({
    files: [`renderer/canvas/nodes/${kind}/**/*.{ts,vue}`],
    rules: areaRules('canvas', [graphLibrary, ...floorRefusals('nodes'), otherKinds(kind)]),
  })),
  { files: ['renderer/canvas/core/graph/**/*.{ts,vue}'], rules: areaRules('canvas', floorRefusals('core')) },
  {
    files: ['packages/{contracts,creative-core,director-document}/**/*.ts'],
    ignores: ['**/*.test.ts'],
    languageOptions: { globals: { ...sharedGlobals, globalThis: 'off' }, parserOptions: { lib: ['esnext'] } },
    rules: { 'no-undef': 'error' },
  },
  {
    files: ['**/*.test.ts'],
    rules: refusing([climbing]),
  },
)
