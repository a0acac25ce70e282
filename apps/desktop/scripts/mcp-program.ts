import { chmodSync, copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { mcpProgramFile } from '#host/agent-apps/launcher'
import { nodeProgram, run, type Target } from './node-programs.ts'

/** By this mark Node finds out that it carries a program. */
const FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2'

/** Makes the bridge for outside agents one program file that needs no Node, and answers its path. */
export async function buildMcpProgram(root: string, target: Target) {
  const folder = join(root, '.build/mcp-bridge', target)
  mkdirSync(folder, { recursive: true })
  const [script, settings, blob] = ['main.cjs', 'settings.json', 'program.blob'].map(name =>
    join(folder, name),
  )
  await bundle(join(root, 'apps/mcp-bridge/main.ts'), folder)
  writeFileSync(
    settings!,
    JSON.stringify({ main: script, output: blob, disableExperimentalSEAWarning: true }),
  )
  run(process.execPath, ['--experimental-sea-config', settings!])

  const [platform] = target.split('-') as [NodeJS.Platform]
  const program = join(folder, mcpProgramFile({ platform }))
  copyFileSync(nodeProgram(root, target), program)
  chmodSync(program, 0o755)
  // what follows makes Apple's signature invalid, and an invalid one is worse than none
  const signs = process.platform === 'darwin' && platform === 'darwin'
  if (signs) run('codesign', ['--remove-signature', program])
  run(process.execPath, [
    join(root, 'node_modules/postject/dist/cli.js'),
    ...[program, 'NODE_SEA_BLOB', blob!, '--sentinel-fuse', FUSE, '--overwrite'],
    ...(platform === 'darwin' ? ['--macho-segment-name', 'NODE_SEA'] : []),
  ])
  if (signs) run('codesign', ['--sign', '-', program])
  return program
}

const bundle = (entry: string, folder: string) =>
  build({
    configFile: false,
    logLevel: 'error',
    ssr: { noExternal: true },
    build: {
      ssr: entry,
      outDir: folder,
      emptyOutDir: true,
      target: 'node24',
      rolldownOptions: { output: { format: 'cjs', entryFileNames: 'main.cjs', codeSplitting: false } },
    },
  })
