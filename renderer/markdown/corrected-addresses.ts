import { combineTransactionSteps, Extension, getChangedRanges, type Range } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Mark, Node as EditorNode } from '@tiptap/pm/model'
import { Plugin, type Transaction } from '@tiptap/pm/state'
import { isAddress } from './block-meaning.ts'

const WHOLE = /^(https?:\/\/[^\s/]|www\.\w|[\w.!#$%&'+/=?-]+@\w)/i
/** With another letter it is no address for mail, but a name for where the link has led so far. */
const MAIL_LETTERS = /^[!-~]*$/
/** What goes on with an address that stands right before it. Signs at the end are those of the sentence. */
const GOES_ON = /^[\w.~:/?#@!$&'*+,;=%-]*[\w/#=&%+-]/

/** An address that stands in the text leads where it says, also after a correction. Links with a name keep their target. */
export const correctedAddresses = Extension.create({
  name: 'correctedAddresses',
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, { doc: before }, { doc, tr }) {
        const isShown = (change: Transaction) =>
          isHistoryTransaction(change) || change.getMeta('preventUpdate')
        if (before === doc || transactions.some(isShown)) return null
        const change = combineTransactionSteps(before, [...transactions])
        for (const { oldRange, newRange } of getChangedRanges(change))
          for (const { mark, text, from, to, isApart } of addressesIn(before, oldRange)) {
            const { pos, deletedAfter } = change.mapping.mapResult(from)
            // its first letters may have been replaced
            const replaced = doc.textBetween(
              deletedAfter ? change.mapping.map(from, -1) : pos,
              pos,
              '\n',
              '\n',
            )
            const [start, end] = [pos - /\S*$/.exec(replaced)![0].length, change.mapping.map(to, -1)]
            if (end <= start) continue // it has been replaced by a name, say
            const line = doc.textBetween(start, doc.resolve(start).end(), '\n', '\n')
            const [kept] = /^\S*/.exec(line.slice(0, end - start))!
            const more = isApart && kept.length === end - start ? GOES_ON.exec(line.slice(kept.length)) : null
            const now = kept + (more ?? '')
            if (now === text || newRange.from > start + now.length || newRange.to < start) continue
            if (mark.attrs.href.startsWith('mailto:') && !MAIL_LETTERS.test(now)) continue
            tr.removeMark(start, end, mark)
            const href = mark.attrs.href.slice(0, -text.length) + now
            if (WHOLE.test(now))
              tr.addMark(start, start + now.length, mark.type.create({ ...mark.attrs, href }))
          }
        return tr.docChanged ? tr : null
      },
    }),
  ],
})

type Address = Range & { mark: Mark; text: string; isApart: boolean }

/** The addresses in the lines of a range, and whether each ends where a reader would end it. */
function addressesIn(doc: EditorNode, { from, to }: Range) {
  const links: Address[] = []
  doc.nodesBetween(from, to, (line, place) => {
    if (!line.isTextblock) return true
    line.forEach(({ marks, text = '\n', nodeSize }, offset) => {
      const at = place + 1 + offset
      const last = links.at(-1)
      const isBehind = last?.to === at
      const mark = marks.find(({ type }) => type.name === 'link')
      if (isBehind && mark?.eq(last.mark)) Object.assign(last, { text: last.text + text, to: at + nodeSize })
      else {
        if (isBehind) last.isApart = !GOES_ON.test(text)
        if (mark) links.push({ mark, text, from: at, to: at + nodeSize, isApart: true })
      }
    })
    return false
  })
  return links.filter(({ mark, text }) => isAddress(mark, text))
}
