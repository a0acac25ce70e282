import { computed } from 'vue'
import { sameJson } from '#contracts/json'
import { copyJson } from '#director-document/records'

/** A plain copy of a record, which stays the same object for as long as its text does. */
export const stableJson = <Value>(read: () => Value) =>
  computed<Value>(previous => {
    const value = copyJson(read())
    return sameJson(value, previous) ? previous! : value
  })
