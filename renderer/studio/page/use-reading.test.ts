import { effectScope } from 'vue'
import { expect, test } from 'vitest'
import { failure } from '#contracts/errors'
import { useReading } from './use-reading.ts'

test('the newest question counts, and what was read outlives a failure', async () => {
  const answers: PromiseWithResolvers<string>[] = []
  const scope = effectScope()
  const reading = scope.run(() =>
    useReading(() => {
      answers.push(Promise.withResolvers())
      return answers.at(-1)!.promise
    }),
  )!
  const loads = [reading.load(), reading.load()]
  answers[1]!.resolve('new')
  answers[0]!.resolve('old')
  await Promise.all(loads)
  expect(reading).toMatchObject({ value: 'new', busy: false, error: '' })

  const failing = reading.load()
  answers[2]!.reject(failure('读取失败', 503))
  await failing
  expect(reading).toMatchObject({ value: 'new', busy: false, error: '读取失败' })

  const moved = reading.load()
  answers[3]!.reject(failure('工作区已切换', 409, { scopeChanged: true }))
  await moved
  expect(reading.error).toBe('读取失败')
  scope.stop()
})
