import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import type { TextNodeDocument } from '#renderer/canvas/editing/texts/text-document'
import type { MarkdownEditor } from '#renderer/markdown'
import { keepEditor } from './former-editors.ts'

test('an editor that was closed goes with its node, whichever of them is first', () => {
  const scope = effectScope(true)
  const document = { scope, text: ref('') } as object as TextNodeDocument
  const close = () => {
    const destroy = vi.fn()
    keepEditor(document, { editor: { destroy } as object as MarkdownEditor, replaced: [] })
    return destroy
  }
  const first = close()
  expect(first).not.toHaveBeenCalled()
  scope.stop()
  expect(first).toHaveBeenCalledOnce()
  expect(close()).toHaveBeenCalledOnce()
})
