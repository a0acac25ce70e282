/** What stands for a name in an avatar: its first character, whole, also where that is an emoji. */
export function initialOf(name: string) {
  const [first] = new Intl.Segmenter().segment(name.trim())
  return first?.segment.toUpperCase() ?? ''
}
