/*
 * Checks the order that compareVersions gives, and the texts that parseVersion turns away as seen
 * through requireNewerVersion.
 */
import { expect, test } from 'vitest'
import { compareVersions, parseVersion, requireNewerVersion } from './plugin-version.ts'

test('versions are in the order of Semantic Versioning, whatever the size of their numbers', () => {
  // The last two differ by one just above 2^53, where plain numbers would round both to the same
  // value.
  const rising = [
    ...[
      '1.0.0-2',
      '1.0.0-10',
      '1.0.0-alpha',
      '1.0.0-alpha.1',
      '1.0.0-alpha.beta',
      '1.0.0',
      '1.0.1',
      '1.10.0',
    ],
    ...['9007199254740992.0.0', '9007199254740993.0.0'],
  ].map(text => parseVersion(text)!)
  for (const [index, one] of rising.entries())
    expect(rising.map(other => compareVersions(one, other))).toEqual(
      rising.map((_, at) => Math.sign(index - at)),
    )
  expect(compareVersions(parseVersion(' 1.0.0+build5 ')!, parseVersion('1.0.0')!)).toBe(0)
})

// The last text is 257 characters long: it is refused although trimming would leave 1.0.0, because
// the length is measured first.
test.each(['', 'v1.0.0', '1.0', '01.0.0', '1.0.0-01', '1.0.0-', '1.0.0+a..b', `1.0.0${' '.repeat(252)}`])(
  '"%s" is no version, so nothing can be called newer',
  text => expect(() => requireNewerVersion(text, '2.0.0', '节点')).toThrow('无法判断更新顺序'),
)
