/** A fetch that sends "https://HOST/PATH" to the stand-in as "/HOST/PATH". */
export const throughVendors =
  (origin: string, send: typeof fetch): typeof fetch =>
  (input, init) =>
    input instanceof Request ? send(input, init) : send(String(input).replace(/^https:\//, origin), init)
