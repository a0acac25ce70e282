import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  plugins: [vue()],
  test: {
    globalSetup: 'tools/i18n/vitest-setup.ts',
    include: ['{packages,apps,renderer,tools}/**/*.test.ts', 'tests/**/*.test.ts'],
    // limits for what hangs, not for what a busy machine makes slow
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000 } },
  },
})
