/** Digits and their signs as numbers have them: input methods also write １２, １．５ and １。５. */
export const halfWidth = (text: string) => text.normalize('NFKC').replaceAll('。', '.')
