/** A colour's angle for a name: always the same, and others for similar names. */
export const hueOf = (name: string) =>
  [...name].reduce((hash, letter) => (hash * 31 + letter.codePointAt(0)!) % 2 ** 32, 0) % 360
