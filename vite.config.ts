import vue from '@vitejs/plugin-vue'
import elementPlus from 'unplugin-element-plus/vite'
import { defineConfig, type Plugin } from 'vite'

/**
 * The kit's buttons find their icons by a part of a class name. With such a rule, the browser styles all pictures of the
 * page anew whenever any element changes its classes, which on a canvas are thousands.
 */
const iconsByClass: Plugin = {
  name: 'icons-by-class',
  enforce: 'pre',
  transform: (code, id) =>
    id.includes('/element-plus/theme-chalk/') ? code.replaceAll('[class*=el-icon]', '.el-icon') : undefined,
}

/**
 * All uses of an icon share the list of its lines, in which Vue notes the elements that it drew last. Through them, a
 * closed screen would stay in memory until each of its icons is drawn elsewhere.
 */
const iconsLetGo: Plugin = {
  name: 'icons-let-go',
  enforce: 'pre',
  transform: (code, id) =>
    id.includes('/@phosphor-icons/vue/')
      ? code.replaceAll(/(\("g", [\w$]+, )([\w$]+)\)/g, '$1[...$2])')
      : undefined,
}

export default defineConfig({
  root: 'renderer',
  base: '/',
  plugins: [vue(), elementPlus({}), iconsByClass, iconsLetGo],
  build: {
    outDir: '../dist/page',
    emptyOutDir: true,
    target: 'chrome130',
    modulePreload: { polyfill: false },
    // what an area's door leads to, and few who come through it need: brands' marks, names of the agent's tools
    rolldownOptions: {
      treeshake: {
        moduleSideEffects: [
          { test: /\/renderer\/(kit\/logos\/|agent-chat\/tools\/.*\.ts$)/, sideEffects: false },
        ],
      },
    },
  },
})
