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

/** Icons come in six weights. Of these two, each is drawn as a regular one. */
const fewerIcons: Plugin = {
  name: 'fewer-icons',
  enforce: 'pre',
  transform: (code, id) =>
    id.includes('/@phosphor-icons/vue/')
      ? code
          .replaceAll(/[\w$]+\.value === "(?:light|duotone)" \? [^:]+: /g, '')
          .replace(/([\w$]+)\.value === "regular"/, '["regular", "light", "duotone"].includes($1.value)')
      : undefined,
}

/** What packages share between all its users would keep closed screens in memory. */
const closedScreensGo: Plugin = {
  name: 'closed-screens-go',
  enforce: 'pre',
  transform(code, id) {
    // in the list of an icon's lines, Vue notes the elements that it drew last
    if (id.includes('/@phosphor-icons/vue/'))
      return code.replaceAll(/(\("g", [\w$]+, )([\w$]+)\)/g, '$1[...$2])')
    // each renderer waits for the end of the table of reflections, which never comes; a closure would hold the first one
    if (id.includes('/three/build/'))
      return code.replace("lut.name = 'DFG_LUT';", '$& lut.addEventListener = Function.prototype;')
  },
}

export default defineConfig({
  root: 'renderer',
  base: '/',
  plugins: [vue(), elementPlus({}), iconsByClass, fewerIcons, closedScreensGo],
  build: {
    outDir: '../dist/page',
    emptyOutDir: true,
    target: 'chrome130',
    modulePreload: { polyfill: false },
    license: { fileName: 'licenses.md' }, // of all libraries that are in the page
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
