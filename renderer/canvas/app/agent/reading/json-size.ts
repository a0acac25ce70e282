const DEEPEST = 64
const encoder = new TextEncoder()

/**
 * The UTF-8 bytes of a value's JSON text, without writing it. Once the budget is passed, or for what plain JSON can't
 * hold, it stops and gives some number above the budget.
 */
export function jsonSizeWithin(value: unknown, budget = 65_536) {
  const walking = new Set<object>()
  let size = 0
  const giveUp = () => (size = budget + 1)

  function addText(text: string) {
    if (text.length > budget - size) giveUp()
    else size += encoder.encode(JSON.stringify(text)).length
  }

  function add(item: unknown) {
    if (typeof item === 'string') return addText(item)
    if (typeof item === 'bigint') return giveUp()
    if (typeof item !== 'object' || item === null)
      return void (size += (JSON.stringify(item) ?? 'null').length)
    if (walking.size > DEEPEST || walking.has(item) || !isPlain(item)) return giveUp()
    walking.add(item)
    size += 2
    if (Array.isArray(item)) addElements(item)
    else addMembers(item)
    walking.delete(item)
  }

  function addElements(list: unknown[]) {
    if (list.length > budget - size) return giveUp()
    size += Math.max(0, list.length - 1)
    for (let index = 0; index < list.length && size <= budget; index++) add(list[index])
  }

  function addMembers(record: object) {
    let comma = 0
    for (const [name, member] of Object.entries(record)) {
      if (size > budget) return
      if (member === undefined || typeof member === 'function') continue
      size += comma + 1
      comma = 1
      addText(name)
      add(member)
    }
  }

  add(value)
  return size
}

function isPlain(value: object) {
  if (typeof (value as { toJSON?: unknown }).toJSON === 'function') return false
  return Array.isArray(value) || [Object.prototype, null].includes(Object.getPrototypeOf(value))
}
