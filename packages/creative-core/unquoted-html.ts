import type { Options } from 'micromark'

const openingTag = /^<[a-z][a-z\d-]*(\s+[a-z_:][\w.:-]*(\s*=\s*([^\s"'=<>`]+|'[^']*'|"[^"]*"))?)*\s*\/?>$/i

/**
 * Lets the markdown parser see inline tags such as `<img src=a/b.png>`. By itself it ends an unquoted value at "/"
 * and takes the whole tag for text.
 */
export const unquotedHtml: NonNullable<Options['extensions']>[number] = {
  text: {
    ['<'.charCodeAt(0)]: {
      name: 'unquotedHtml',
      tokenize(effects, ok, nok) {
        let tag = ''
        return function read(code) {
          const character = code === null || code < 0 ? '\n' : String.fromCharCode(code)
          if (character === '\n' || (character === '<' && tag)) return nok(code)
          tag += character
          if (character === '>' && !openingTag.test(tag)) return nok(code)
          if (tag === '<') {
            effects.enter('htmlText')
            effects.enter('htmlTextData')
          }
          effects.consume(code)
          if (character !== '>') return read
          effects.exit('htmlTextData')
          effects.exit('htmlText')
          return ok
        }
      },
    },
  },
}
