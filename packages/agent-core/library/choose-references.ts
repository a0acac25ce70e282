/*
 * Turns a search request's two alternative fields, a count and a list of indexes, into the indexes
 * to save. Bad input throws; it is never trimmed to fit.
 */
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'

export const MOST_REFERENCES = 6

/** Which of a page's pictures a search is to save, by their places among all of them. */
export function chooseLibraryReferences(
  { saveReference, saveReferences }: JsonRecord,
  candidates: number,
): number[] {
  // Missing, null and false all mean no. A 0 counts as a wish and is refused further down as a bad
  // count.
  const wantsFirst = (saveReference ?? false) !== false
  if (saveReferences !== undefined && saveReferences !== null) {
    if (wantsFirst) throw failure('saveReference 与 saveReferences 不能同时传入')
    return listedOnes(saveReferences, candidates)
  }
  if (!wantsFirst) return []
  if (saveReference === true && !candidates) throw failure('本次检索没有可保存的参考图', 404)
  // `true` means one picture. A count takes the first ones: 3 of 5 candidates gives [0, 1, 2].
  const count = saveReference === true ? 1 : (saveReference as number)
  if (!Number.isInteger(count) || count < 1) throw failure('saveReference 必须是 true 或 1–6 的整数')
  assertFewEnough(count)
  if (count > candidates)
    throw failure(msg`本次检索只有 ${candidates} 张可用图片，无法保存请求的 ${count} 张`, 404)
  return Array.from({ length: count }, (_, index) => index)
}

/**
 * Returns the list as given, in the caller's order, once all of it has passed.
 */
function listedOnes(indexes: unknown, candidates: number): number[] {
  if (!Array.isArray(indexes) || !indexes.length) throw failure('saveReferences 至少要包含一个图片索引')
  // With 4 candidates, 0 to 3 are allowed; with none, every index fails.
  if (!indexes.every(index => Number.isInteger(index) && index >= 0 && index < candidates))
    throw failure(msg`saveReferences 的索引必须落在 0–${Math.max(0, candidates - 1)} 范围内`)
  // A set drops repeats: [0, 2, 2] has three entries but a set of two.
  if (new Set(indexes).size < indexes.length) throw failure('saveReferences 不能包含重复索引')
  assertFewEnough(indexes.length)
  return indexes
}

function assertFewEnough(count: number) {
  if (count > MOST_REFERENCES) throw failure('一次最多保存 6 张参考图，请分批选择')
}
