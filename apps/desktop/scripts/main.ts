import { builtPage } from '#tools/setup/page-build'
import { packApp, type PackedTarget } from './pack.ts'

// `npm run package` makes the installers of the system that it runs on.

const EVERY: PackedTarget[] = ['darwin-arm64', 'win32-x64']
const standIn = process.argv.includes('--stand-in')
const targets = EVERY.filter(target => standIn || target === `${process.platform}-${process.arch}`)

if (!targets.length) {
  console.error(`There are packages for ${EVERY.join(' and ')}, each made on its own system.
With --stand-in both are laid out here around files that only look like Electron.`)
  process.exit(1)
}
console.log(`Packed: ${await packApp(process.cwd(), { targets, page: builtPage(), standIn })}`)
