/** Works something out once for each object. A view shares with the one before it all that hasn't changed. */
export function perObject<Given extends object, Made>(make: (given: Given) => Made) {
  const made = new WeakMap<Given, Made>()
  return (given: Given) => {
    if (!made.has(given)) made.set(given, make(given))
    return made.get(given)!
  }
}
