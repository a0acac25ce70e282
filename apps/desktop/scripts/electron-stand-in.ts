import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { NtExecutable } from 'resedit'
import { nodeProgram, type Target } from './node-programs.ts'

/**
 * Files laid out as Electron's, so that the packager can be tried where Electron can't be had. What it packs looks
 * like the app, and doesn't run.
 */
export function makeElectronStandIn(root: string, target: Target) {
  const folder = join(root, '.build/electron-stand-in', target)
  rmSync(folder, { recursive: true, force: true })
  if (target === 'win32-x64') layOutWindows(root, folder)
  else layOutMac(folder)
  return folder
}

function layOutWindows(root: string, folder: string) {
  mkdirSync(join(folder, 'resources'), { recursive: true })
  // a real program, whose icon and version can be replaced; generated anew, it has lost its signature
  const program = NtExecutable.from(readFileSync(nodeProgram(root, 'win32-x64')), { ignoreCert: true })
  writeFileSync(join(folder, 'electron.exe'), Buffer.from(program.generate()))
  for (const name of ['LICENSE', 'LICENSES.chromium.html']) writeFileSync(join(folder, name), 'A stand-in.')
}

function layOutMac(folder: string) {
  const contents = join(folder, 'Electron.app/Contents')
  const helpers = ['', ' (GPU)', ' (Plugin)', ' (Renderer)'].map(kind => `Electron Helper${kind}`)
  layOutBundle(contents, 'Electron')
  for (const name of helpers) layOutBundle(join(contents, `Frameworks/${name}.app/Contents`), name)
  mkdirSync(join(contents, 'Resources'))
  for (const name of ['LICENSE.electron.txt', 'LICENSES.chromium.html'])
    writeFileSync(join(contents, 'Resources', name), 'A stand-in.')
}

function layOutBundle(contents: string, name: string) {
  mkdirSync(join(contents, 'MacOS'), { recursive: true })
  writeFileSync(join(contents, 'MacOS', name), '#!/bin/sh\n', { mode: 0o755 })
  writeFileSync(
    join(contents, 'Info.plist'),
    `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict><key>CFBundleExecutable</key><string>${name}</string></dict></plist>
`,
  )
}
