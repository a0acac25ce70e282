/*
 * Builds the assistant of a stage from the references wired into its node and registers the
 * assistant's tools with the node. Those tools are registered once, at setup. The view tool
 * follows `director.editor` instead: a watcher registers it for the editor that opens and ends
 * that when the editor changes or goes.
 */
import { effectScope, watch } from 'vue'
import { useNodeReferences } from '#renderer/canvas/node-kit/generation/references/use-node-references'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { directorTools, directorViewTool, useAssistant, type Director } from '#renderer/director'

/** Gives a stage its assistant, with what is wired into the node, and offers its functions to agents. */
export function useDirectorAgents(context: NodeContext, director: Director) {
  const { nodeTools } = context
  const references = useNodeReferences(context)
  const assistant = useAssistant(director, {
    preparePrompt: references.preparePrompt,
    completeAll: references.completeAll,
    history: references.history,
    list() {
      // References are numbered from 1 here, hence `index + 1` in the lookup; an empty name
      // becomes undefined.
      const names = new Map(references.history().map(({ index, name }) => [index, name || undefined]))
      return references.references.value.map(({ dataType, value }, index) => ({
        dataType: String(dataType),
        value,
        name: names.get(index + 1),
      }))
    },
  })

  for (const tool of directorTools(assistant)) nodeTools.register(tool)
  watch(
    director.editor,
    (editor, _, onCleanup) => {
      // Whatever `register` ties to the current scope ends when this scope is stopped, before the
      // next editor gets its own.
      const whileOpen = effectScope()
      if (editor) whileOpen.run(() => nodeTools.register(directorViewTool(editor)))
      onCleanup(() => whileOpen.stop())
    },
    { flush: 'sync' },
  )
  return { assistant, references }
}
