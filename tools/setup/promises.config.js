import tseslint from 'typescript-eslint'
import { vueCode, vueCodeParser } from './vue-code.js'

/**
 * A promise that nobody waits for hides its failure, unless `void` says that it's meant. This needs the types of the
 * whole project, so it's a check by itself: the other rules answer at once, also for a single file.
 */
export default tseslint.config(
  { ignores: ['node_modules', 'dist', '.build', 'docs', '*.config.ts'] },
  {
    files: ['**/*.{ts,vue}'],
    plugins: { '@typescript-eslint': tseslint.plugin },
    linterOptions: { reportUnusedDisableDirectives: 'off' },
    rules: { '@typescript-eslint/no-floating-promises': 'error' },
  },
  {
    files: ['**/*.ts'],
    languageOptions: { parser: tseslint.parser, parserOptions: { project: 'tsconfig.json' } },
  },
  { files: ['**/*.vue'], processor: vueCode, languageOptions: { parser: vueCodeParser } },
)
