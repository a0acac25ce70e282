/*
 * Decides from two version texts whether a plug-in may take the place of an installed one. Both
 * are parsed into bigints and prerelease identifiers, and a text that does not parse is refused
 * just like a candidate that is not higher, with status 409. The comparison goes from numbers to
 * release state to prerelease identifiers, and the first difference settles it.
 */
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'

const MAX_VERSION_LENGTH = 256

/** By Semantic Versioning 2.0.0, whose numbers may be of any size. */
export type Version = { numbers: bigint[]; prerelease: string[] }

/** What is installed gives way only to a higher version. `label` names the plug-in. */
export function requireNewerVersion(installed: unknown, candidate: unknown, label: string) {
  const [before, after] = [installed, candidate].map(parseVersion)
  if (!before || !after)
    throw failure(
      msg`${label}已安装，但现有或待安装版本缺失或无效，无法判断更新顺序；需要覆盖时请在开发者选项里打开「强制安装」`,
      409,
    )
  if (compareVersions(after, before) <= 0)
    throw failure(
      msg`${label}已安装 ${installed}，待安装 ${candidate} 不高于现有版本；需要覆盖或降级时请在开发者选项里打开「强制安装」`,
      409,
    )
}

export function assertVersionLength(version: string) {
  if (version.length > MAX_VERSION_LENGTH) throw failure('插件版本号不能超过 256 个字符')
}

const NUMBER = String.raw`(0|[1-9]\d*)`
const IDENTIFIERS = String.raw`[a-zA-Z\d-]+(?:\.[a-zA-Z\d-]+)*`
const VERSION = new RegExp(`^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-(${IDENTIFIERS}))?(?:\\+${IDENTIFIERS})?$`)

export function parseVersion(text: unknown): Version | undefined {
  // Spaces around the text count towards the length. Build metadata must be well formed but is not
  // captured, so 1.0.0+build5 equals 1.0.0.
  const parts = typeof text === 'string' && text.length <= MAX_VERSION_LENGTH && VERSION.exec(text.trim())
  if (!parts) return undefined
  const prerelease = parts[4]?.split('.') ?? []
  // The pattern lets any digits through in a prerelease, so leading zeros are caught here: "01" is
  // refused, "0" and "0a" pass.
  if (prerelease.some(identifier => /^0\d+$/.test(identifier))) return undefined
  return { numbers: parts.slice(1, 4).map(BigInt), prerelease }
}

export function compareVersions(one: Version, other: Version) {
  // A release is above its own prereleases. Without this step the empty list of 1.0.0 would count
  // as shorter, and so lower, than that of 1.0.0-alpha.
  const isRelease = ({ prerelease }: Version) => Number(!prerelease.length)
  return (
    compareLists(one.numbers, other.numbers, compare) ||
    compare(isRelease(one), isRelease(other)) ||
    compareLists(one.prerelease, other.prerelease, compareIdentifiers)
  )
}

const compare = <T>(one: T, other: T): number => (one < other ? -1 : one > other ? 1 : 0)

function compareLists<T>(one: T[], other: T[], compareItems: (one: T, other: T) => number) {
  // Just the shared length is compared item by item; if that is equal, the shorter list is lower,
  // as alpha is below alpha.1.
  const orders = one.slice(0, other.length).map((item, index) => compareItems(item, other[index]!))
  return orders.find(Boolean) ?? compare(one.length, other.length)
}

/** Numbers go by their value, and before all words. */
function compareIdentifiers(one: string, other: string) {
  const isWord = (identifier: string) => /\D/.test(identifier)
  // As text "10" would come before "2"; as bigints it comes after.
  if (!isWord(one) && !isWord(other)) return compare(BigInt(one), BigInt(other))
  return compare(isWord(one), isWord(other)) || compare(one, other)
}
