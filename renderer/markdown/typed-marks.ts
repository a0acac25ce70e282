import {
  Extension,
  markInputRule,
  markPasteRule,
  type AnyExtension,
  type InputRule,
  type Mark,
} from '@tiptap/core'
import { Plugin, type EditorState } from '@tiptap/pm/state'

const WORD = /^[\p{L}\p{N}]/u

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
    for (const { 0: run, 1: before = '', 2: after = '', index } of text.matchAll(runs)) {
      const [isBehindWord, isBeforeWord] = [WORD.test(before), WORD.test(after)]
      const end = index + run.length
      if (!before.trim() && !after.trim()) continue
      const isBoth = signs === '**' && run === '***' && after.trim() !== '' && !isBehindWord
      if (isBoth)
        start = { index: index + 1, isSign: false } // the first one makes it italic later
      else if (run !== signs) start = undefined
      else if (start && before.trim() && !(sign === '_' && isBeforeWord)) {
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
        return finders.map(find => markPasteRule({ find, type: this.type }))
      },
    })
  }

/** What is typed next has the marks of the closing sign, and not those of the words before it. */
function thenAsBefore(rule: InputRule) {
  const { handler } = rule
  rule.handler = props => {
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
