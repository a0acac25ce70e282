/** What stands for brands whose own mark we don't have, where their first letter wouldn't do. */
export const letterMarks: Record<string, string> = {
  '9527code': '95',
  aicodemirror: 'Am',
  aicodewith: 'Aw',
  aicoding: 'Ac',
  aicoming: 'Ai',
  aigocode: 'Ag',
  botcf: 'Bc',
  buytoken: 'Bt',
  byteplus: 'B+',
  compshare: 'Cs',
  jiekouai: 'Jk',
  llamacpp: 'L++',
  portable: 'Cu',
  sssaicode: 'S³',
  tokenfactory: 'Tf',
  workbuddy: 'Wb',
}

/** A brand's letters on a tile, always in the same colour for the same brand. */
export function letterMark(brand: string, letters: string) {
  const hue = [...brand].reduce((sum, letter) => sum + letter.charCodeAt(0) * 37, 0) % 360
  const size = [0, 14, 11.5, 9][letters.length]
  return (
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24">' +
    `<rect width="24" height="24" rx="6" fill="hsl(${hue} 52% 42%)"/>` +
    `<text x="12" y="12" dy=".36em" text-anchor="middle" direction="ltr" unicode-bidi="plaintext" font-family="system-ui" font-size="${size}" font-weight="650" fill="#fff">${letters}</text></svg>`
  )
}
