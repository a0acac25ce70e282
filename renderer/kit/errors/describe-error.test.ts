/*
 * Runs describeError over failures of different shapes, all with the same fallback, and compares
 * the whole description.
 */
import { expect, test } from 'vitest'
import { describeError } from './describe-error.ts'

/**
 * Long enough for a task's number, which takes 8 to 100 letters, digits, underscores or hyphens.
 */
const task = 'task0000abcd'
const explained = { version: 1, summary: '参考图未通过审核', billing: '本次未扣积分。' }
const said = (message: string, billing = '', requestId = '') => ({ message, billing, requestId })

// Where undefined is expected, nothing is to be shown. The pending order loses its billing
// sentence although the explanation has one, and "a.b.c.d.e" is long enough but fails by its dots.
test.each<[string, unknown, unknown]>([
  ['a dismissed dialog', 'cancel', undefined],
  ['another project', { scopeChanged: true, message: '工作区账号已切换' }, undefined],
  ['words of our own', new Error('图片为空'), said('图片为空')],
  ['an inner detail', new Error("Cannot read properties of undefined (reading 'x')"), said('操作未完成')],
  [
    'an explanation',
    { message: '', errorExplanation: explained },
    said('参考图未通过审核', '本次未扣积分。'),
  ],
  [
    'a price that the reason names already',
    { errorExplanation: { ...explained, summary: '参考图未通过审核，本次未扣积分。' } },
    said('参考图未通过审核，本次未扣积分。'),
  ],
  [
    'an order that may have arrived',
    { message: 'fetch failed', generationPending: true, requestId: task, errorExplanation: explained },
    said('提交结果仍待确认，请查看原任务。', '', task),
  ],
  ['a number that is none', { message: '图片为空', requestId: 'a.b.c.d.e' }, said('图片为空')],
])('%s', (_case, error, described) => expect(describeError(error, '操作未完成')).toEqual(described))
