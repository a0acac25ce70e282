/** Marks images that can't be shown, so that styles can put something better in their place. */
export function markBrokenImages() {
  for (const [event, broken] of [
    ['error', true],
    ['load', false],
  ] as const) {
    document.addEventListener(
      event,
      ({ target }) =>
        target instanceof HTMLImageElement && target.classList.toggle('is-image-broken', broken),
      { capture: true },
    )
  }
}
