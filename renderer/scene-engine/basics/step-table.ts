/** Steps that run in a fixed order, whoever adds them and whenever. A place without a row is passed over. */
export function createStepTable<Step>() {
  return <const Place extends string>(places: readonly Place[]) => {
    const rows = new Map<Place, Step>()
    let steps: Step[] = []
    return {
      add(added: Partial<Record<Place, Step>>) {
        for (const place of places) if (added[place]) rows.set(place, added[place])
        steps = places.flatMap(place => rows.get(place) ?? [])
      },
      [Symbol.iterator]: () => steps.values(),
    }
  }
}
