import { expect, test } from 'vitest'
import { inspectPluginExports, readPluginMetadata } from './plugin-script.ts'

test('reads the first line of a script, and only there', () => {
  const header = '/*! quorvexNode:{"name":"a */ b"} */'
  expect(readPluginMetadata(`${header}\r\nrest`, 'node')).toEqual({ name: 'a */ b' })
  expect(readPluginMetadata(header, 'node')).toEqual({ name: 'a */ b' })
  for (const script of [`\n${header}`, `\ufeff${header}`, `${header} x`, header.replace('Node', 'Ext')])
    expect(readPluginMetadata(script, 'node')).toBeUndefined()
  expect(() => readPluginMetadata('/*! quorvexExt:{ */', 'ext')).toThrow(SyntaxError)
})

test('finds the names that a script registers', () => {
  const script =
    'x.quorvexNodes [ "b" ] = 1; quorvexNodes.a = quorvexNodes . b; quorvexExts.c = quorvexNodes["1"]'
  expect(inspectPluginExports(script, 'node')).toEqual(['a', 'b', 'b'])
  expect(inspectPluginExports(script, 'ext')).toEqual(['c'])
})
