import { expect, test } from 'vitest'
import { placeAfter, type Place, type Sign } from './place-after.ts'

type Case = [what: string, expected: string | undefined, ...signs: Sign<string>[]]

const press: Sign<string> = { type: 'pointerdown', field: 'text' }
const down = (key: string, field?: string): Sign<string> => ({ type: 'keydown', key, field })
const up = (key: string, field?: string): Sign<string> => ({ type: 'keyup', key, field })
const inName = (sign: Sign<string>) => ({ ...sign, ofOneLine: true })

test.each<Case>([
  ['a click into a field', 'text', press, { type: 'pointerup', field: 'text' }],
  ['a field that goes between two letters', 'text', down('a', 'text'), up('a'), down('b')],
  ['a field that goes after a new line', 'text', down('Enter', 'text'), up('Enter', 'text'), down('b')],
  ['a paste that takes the field away', 'text', down('v', 'text'), up('v')],
  ['a press elsewhere', undefined, down('a', 'text'), press, { type: 'pointerup' }],
  ['Escape that closes the field', undefined, down('a', 'text'), down('Escape', 'text'), up('Escape')],
  ['Escape that closes only a menu', 'text', down('Escape', 'text'), up('Escape', 'text')],
  ['Escape once the field is lost', undefined, down('a', 'text'), up('a'), down('Escape')],
  ['Enter that sends', undefined, down('a', 'text'), down('Enter', 'text'), up('Enter')],
  [
    'a name that is still being stored',
    undefined,
    ...[down('Enter', 'name'), up('Enter', 'name')].map(inName),
  ],
  ['a shortcut that makes words bold', 'text', { ...down('b', 'text'), isCommand: true }, up('b', 'text')],
  ['a shortcut that opens a search', undefined, down('a', 'text'), { ...down('f', 'text'), isCommand: true }],
  ['Tab to the next field', 'next', down('Tab', 'text'), up('Tab', 'next'), down('a', 'next')],
])('%s', (_, expected, ...signs) => {
  expect(signs.reduce<Place<string>>(placeAfter, {}).field).toBe(expected)
})

const inPanel = (panel: string | null): Sign<string> => ({ type: 'pointerdown', panel })
const away: Sign<string> = { type: 'mousedown', turnsAway: true }

test.each<[what: string, expected: Place<string>, ...signs: Sign<string>[]]>([
  ['who presses something in a panel and writes on is there', { panel: 'chat' }, inPanel('chat'), down('a')],
  ['a menu belongs to where it was opened', { panel: 'chat' }, inPanel('chat'), { type: 'pointerdown' }],
  ['a press on the canvas leads to it', {}, inPanel('chat'), inPanel(null)],
  ['so does something that is dropped there', {}, inPanel('assets'), { type: 'drop', panel: null }],
  ['Escape leads to the canvas', {}, inPanel('chat'), down('Escape')],
  ['a field is awaited until it comes', { awaited: 'chat' }, down('a'), { type: 'pointerdown' }],
  ['who turns to something else awaits none', {}, away],
  ['who leaves awaits none', {}, down('Escape')],
])('%s', (_, expected, ...signs) => {
  const before: Place<string> = signs[0]!.panel ? {} : { awaited: 'chat' }
  expect(signs.reduce<Place<string>>(placeAfter, before)).toEqual(expected)
})
