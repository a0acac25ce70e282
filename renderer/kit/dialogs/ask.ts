import { h, ref, render, type VNode } from 'vue'
import { translateUi } from '#renderer/i18n'
import ConfirmDialog from './confirm-dialog.vue'
import RenameDialog from './rename-dialog.vue'

type Question = {
  title: string
  /** Takes the question back, unanswered. */
  signal?: AbortSignal
}

export type NameQuestion = Question & {
  label: string
  name?: string
  /** How much of it is selected, such as all before a file's ending. */
  selected?: number
  longest?: number
  confirm?: string
  /** It may be left empty. */
  optional?: boolean
  /** Names that there are, to take one of them with a press. */
  choices?: string[]
  /** What is wrong with a name, if anything: then the dialog says so, and stays. */
  refuse?: (name: string) => string | undefined
}

/** The trimmed name that the user gives; nothing when they cancel. All texts are in the reader's language. */
export function askName({ name = '', longest = 120, refuse, signal, ...texts }: NameQuestion) {
  const error = ref<string>()
  return ask<string>(signal, answer =>
    h(RenameDialog, {
      ...{ ...texts, name, longest, busy: false, error: error.value },
      onSave: entered => (error.value = refuse?.(entered)) || answer(entered),
      onClose: () => answer(),
    }),
  )
}

type Warning = Question & { message: string; detail?: string }

/** Whether the user wants something deleted. */
export const askToDelete = (warning: Warning) => askToConfirm({ ...warning, confirm: translateUi('删除') })

/** Whether the user wants something that can't be taken back. */
export async function askToConfirm({
  signal,
  cancel = translateUi('取消'),
  ...texts
}: Warning & { confirm: string; cancel?: string }) {
  const wanted = await ask<true>(signal, answer =>
    h(ConfirmDialog, { ...texts, cancel, onConfirm: () => answer(true), onCancel: () => answer() }),
  )
  return wanted ?? false
}

async function ask<Answer>(
  signal: AbortSignal | undefined,
  draw: (answer: (given?: Answer) => void) => VNode,
) {
  if (signal?.aborted) return undefined
  const { promise, resolve } = Promise.withResolvers<Answer | undefined>()
  const withdraw = () => resolve(undefined)
  const holder = document.createElement('div')
  signal?.addEventListener('abort', withdraw)
  render(
    h(() => draw(resolve)),
    holder,
  )
  const answer = await promise
  signal?.removeEventListener('abort', withdraw)
  render(null, holder)
  return answer
}
