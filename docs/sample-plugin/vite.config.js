/*
 * Builds prompt-card.vue into one UMD script that takes its shared libraries from the page's
 * globals and carries its description in a leading comment.
 */
import vue from '@vitejs/plugin-vue'

/**
 * Names both the global the script sets, quorvexNodes.promptCard, and its file, promptCard.umd.js.
 */
const name = 'promptCard'
const header = {
  version: '1.0.0',
  displayName: 'Prompt card',
  config: [{ key: 'style', label: 'Style', description: 'Ends every prompt', default: 'soft light' }],
}

/** What the script takes from the page in place of bringing its own. */
const globals = {
  vue: 'quorvexNodeHost.framework',
  'element-plus': 'quorvexNodeHost.widgetKit',
  zod: 'quorvexNodeHost.zod',
  quorvex: 'quorvexNodeHost',
}

export default {
  plugins: [vue()],
  build: {
    lib: {
      entry: 'prompt-card.vue',
      name: `quorvexNodes.${name}`,
      formats: ['umd'],
      fileName: () => `${name}.umd.js`,
    },
    rolldownOptions: {
      external: Object.keys(globals),
      output: { globals, postBanner: `/*! quorvexNode:${JSON.stringify(header)} */` },
    },
  },
}
