import { createChromiumShell } from './index.ts'

// The smallest app that has a window, for tests that kill it. It reports what happens as one line each.

const [userData = ''] = process.argv.slice(2)
const shell = await createChromiumShell({ name: 'small-app', packaged: false, resources: userData, userData })

if (!(await shell.takeInstanceLock(args => console.log(`second start ${args.at(-1)}`)))) {
  console.log('already running')
  process.exit()
}
shell.onChildGone(({ name, reason }) => console.log(`${name} gone ${reason}`))
shell.onQuitRequest(() => {
  console.log('quit')
  return true
})
shell.onAllWindowsClosed(() => {
  console.log('all closed')
  shell.quit()
})
await shell.start()
await shell.openWindow({
  bounds: { width: 400, height: 300 },
  title: 'Small',
  background: '#000000',
  origin: 'http://127.0.0.1:1',
})
console.log('ready')
setInterval(() => {}, 1000) // like a server that goes on
