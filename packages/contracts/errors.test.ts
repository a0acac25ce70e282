/*
 * Checks that failure puts its arguments on the StatusError it makes.
 */
import { expect, test } from 'vitest'
import { failure, StatusError } from '#contracts/errors'

test('a failure carries its status, code and cause', () => {
  const cause = new Error('disk')
  const error = failure('保存失败', 409, { code: 'SAVE', cause })
  expect(error).toBeInstanceOf(StatusError)
  expect(error).toMatchObject({ message: '保存失败', status: 409, code: 'SAVE', cause })
  // 422 is the status when none is given.
  expect(failure('保存失败').status).toBe(422)
})
