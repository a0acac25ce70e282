import {
  Extension,
  markInputRule,
  markPasteRule,
  type AnyExtension,
  type InputRule,
  type Mark,
  type Range,
} from '@tiptap/core'
import { Plugin, type EditorState } from '@tiptap/pm/state'

const WORD = /^[\p{L}\p{N}]/u
/** Signs in "`__init__`" are code, also before its end is typed. */
const CODE = /(?<![\p{L}\p{N}`])`(?=\S)[^`]*`?/gu
const withoutCode = (text: string) => text.replace(CODE, code => code.replace(/[*_~=]/g, 'x'))

/**
 * Finds what stands between such signs, which belong together as they do in markdown. Those between blanks are signs, as
 * in "3 * 4 * 2", and so are single ones behind a letter or number, as in "5*3*2", and those of names: "_MG_2041_a.jpg".
 */
function markedBy(signs: string) {
  const [sign] = signs
  const runs = new RegExp(`(?<=(.?))\\\\?[${sign}]+(?=(.?))`, 'gsu')
  return (text: string) => {
    const found: { index: number; text: string; replaceWith: string }[] = []
    let start: { index: number; isSign: boolean } | undefined
    const searched = sign === '`' ? text : withoutCode(text)
    for (const { 0: run, 1: before = '', 2: after = '', index } of searched.matchAll(runs)) {
      const [isBehindWord, isBeforeWord] = [WORD.test(before), WORD.test(after)]
      const end = index + run.length
      if ((!before.trim() && !after.trim()) || run.length < signs.length) continue
      // as the second one in "5*3，*slowly*"
      const beginsAnew = isBeforeWord && (sign === '_' || (start?.isSign && !isBehindWord))
      const isBoth = signs === '**' && run === '***' && after.trim() !== '' && !isBehindWord
      if (isBoth)
        start = { index: index + 1, isSign: false } // the first one makes it italic later
      else if (run !== signs) start = undefined
      else if (start && before.trim() && !beginsAnew) {
        const marked = text.slice(start.index, end)
        if (!start.isSign)
          found.push({
            index: start.index,
            text: marked,
            replaceWith: marked.slice(signs.length, -signs.length),
          })
        start = undefined
      } else if (after.trim() && !(sign === '_' && isBehindWord))
        start = { index, isSign: signs === '*' && isBehindWord }
    }
    return found
  }
}

/** Signs make a mark of the words that they touch. */
export const typedWith =
  (...allSigns: string[]) =>
  (mark: AnyExtension) => {
    const finders = allSigns.map(markedBy)
    return (mark as Mark).extend({
      addInputRules() {
        return finders.map(find =>
          thenAsBefore(
            markInputRule({
              find(text) {
                const last = find(text).at(-1)
                return last && last.index + last.text.length === text.length ? last : null
              },
              type: this.type,
            }),
          ),
        )
      },
      addPasteRules() {
        return finders.map(find => {
          const rule = markPasteRule({ find, type: this.type })
          const { handler } = rule
          rule.handler = props => (isOfCode(props) ? undefined : handler(props)) // null would refuse them all
          return rule
        })
      },
    })
  }

/** Whether one of the signs around a range is code already. */
const isOfCode = ({ state: { doc, schema }, range }: { state: EditorState; range: Range }) =>
  [range.from, range.to - 1].some(at => doc.rangeHasMark(at, at + 1, schema.marks.code!))

/** An input method may put in the signs together with their words: those get their mark once they stand there. */
function isWritten({ state: { doc }, range: { from, to }, match }: Parameters<InputRule['handler']>[0]) {
  const [all, marked = ''] = match
  const words = all.slice(0, (all.length + marked.length) / 2)
  const end = from + words.length
  return end <= to && doc.textBetween(from, end) === words
}

/** What is typed next has the marks of the closing sign, and not those of the words before it. */
function thenAsBefore(rule: InputRule) {
  const { handler } = rule
  rule.handler = props => {
    if (!isWritten(props) || isOfCode(props)) return null
    const { storedMarks, selection, tr } = props.state
    const marks = storedMarks ?? selection.$from.marks()
    const result = handler(props)
    tr.setStoredMarks(marks)
    return result
  }
  return rule
}

const lastTyped = (state: EditorState): string | undefined =>
  state.plugins
    .filter(({ spec }) => 'isInputRules' in spec)
    .map(plugin => plugin.getState(state)?.text)
    .find(Boolean)

/** "_MG_" is marked until a letter or number follows it at once: then it belongs to a name. */
export const underscoresInNames = Extension.create({
  name: 'underscoresInNames',
  priority: 1000,
  addProseMirrorPlugins() {
    const { editor } = this
    const handleTextInput = (_view: unknown, _from: number, _to: number, text: string) => {
      if (!/^[\p{L}\p{N}_]/u.test(text) || lastTyped(editor.state) !== '_') return false
      return editor.chain().undoInputRule().insertContent({ type: 'text', text }).run()
    }
    return [new Plugin({ props: { handleTextInput } })]
  },
})
