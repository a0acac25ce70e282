import { parseArgs } from 'node:util'
import { startCloud } from './cloud.ts'

const { values } = parseArgs({
  options: {
    data: { type: 'string' },
    port: { type: 'string', default: '0' },
    seed: { type: 'string' },
  },
})
if (!values.data) throw new Error('Usage: node tools/local-cloud/main.ts --data DIR [--port N] [--seed N]')

const cloud = await startCloud({ directory: values.data, port: Number(values.port), seed: values.seed })
console.log(cloud.origin)
console.log('Local cloud: sign in with any e-mail address and the code 123456.')

async function end() {
  await cloud.stop()
  process.exit()
}
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, end)
// started with a channel, it ends with the program that started it, however that one ends
if (process.connected) process.once('disconnect', end)
