/** The words that a name must all hold. */
export const searchTerms = (typed: string) => typed.toLowerCase().split(/\s+/).filter(Boolean)
