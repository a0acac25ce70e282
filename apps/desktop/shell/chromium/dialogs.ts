/*
 * Shows errors, questions and file choosers by running zenity and reading its exit code and
 * output. Each dialog goes through one helper, which gives null when the shell is headless or
 * zenity isn't found; a picker then returns null and a question its default button. For questions,
 * button labels become arguments and the answer becomes an index again.
 */
import { join } from 'node:path'
import type { Question, Shell } from '#shell/shell'
import { findProgram } from './find-chromium.ts'
import { runDialog } from './run-dialog.ts'

export type Dialogs = Pick<Shell, 'showError' | 'ask' | 'pickFolder' | 'pickSavePath'>

/** Dialogs of their own windows, drawn by zenity; they close when `ended` says so. */
export function createDialogs(headless: boolean, ended: AbortSignal): Dialogs {
  const zenity = headless ? undefined : findProgram(['zenity'])

  /** Null when nobody answered. */
  async function show(kind: string, title: string, args: string[]) {
    if (!zenity) {
      console.log(`No dialog can be shown here: ${title}`)
      return null
    }
    const options = [`--${kind}`, `--title=${title}`, ...args]
    const { code, output, errors } = await runDialog(zenity, options, ended)
    // Code 1 is an ordinary refusal or an extra button, so only higher codes are logged; they too
    // count as not accepted.
    if (code > 1) console.error(`The dialog “${title}” couldn't be shown: ${errors}`)
    return { accepted: code === 0, output }
  }

  async function pick(title: string, args: string[]) {
    const answer = await show('file-selection', title, args)
    return answer?.accepted ? answer.output : null
  }

  return {
    async showError(title, text) {
      console.error(`${title}: ${text}`)
      await show('error', title, ['--no-markup', `--text=${text}`])
    },
    async ask(question) {
      const answer = await show('question', question.title, questionArguments(question))
      return chosenButton(question, answer)
    },
    pickFolder: ({ title, start }) => pick(title, ['--directory', `--filename=${join(start, '/')}`]),
    pickSavePath: ({ folder, name }) =>
      pick(name, ['--save', '--confirm-overwrite', `--filename=${join(folder, name)}`]),
  }
}

// Enter and Escape both choose zenity's cancel button, so that one is the default; the first other button accepts.

function questionArguments({ message, detail, buttons, defaultButton }: Question) {
  // With Save, Discard, Cancel and default 2, Save becomes the ok button, Discard an extra one and
  // Cancel the cancel button.
  const [accepting, ...others] = buttons.filter((_label, index) => index !== defaultButton)
  return [
    '--no-markup',
    '--default-cancel',
    `--text=${[message, detail].filter(Boolean).join('\n\n')}`,
    `--cancel-label=${buttons[defaultButton]}`,
    `--ok-label=${accepting}`,
    ...others.map(label => `--extra-button=${label}`),
  ]
}

function chosenButton(
  { buttons, defaultButton }: Question,
  answer: { accepted: boolean; output: string } | null,
) {
  // Has to find the same button that questionArguments made the accepting one: the first that
  // isn't the default.
  if (answer?.accepted) return buttons.findIndex((_label, index) => index !== defaultButton)
  // Zenity prints the label of a pressed extra button; empty output or an unknown label falls back
  // to the default.
  const extra = answer?.output ? buttons.indexOf(answer.output) : -1
  return extra < 0 ? defaultButton : extra
}
