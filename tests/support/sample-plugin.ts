import { join } from 'node:path'
import { build, type Rolldown } from 'vite'

/** The script of the sample in the guide, built as its author would. */
export async function buildSamplePlugin() {
  const root = join(import.meta.dirname, '../../docs/sample-plugin')
  const [built] = (await build({
    root,
    logLevel: 'error',
    build: { write: false },
  })) as Rolldown.RolldownOutput[]
  return built!.output[0].code
}
