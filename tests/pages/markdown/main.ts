import { loadMarkdownEditor, type MarkdownEditor } from '#renderer/markdown'

declare global {
  interface Window {
    markdown: Awaited<ReturnType<typeof loadMarkdownEditor>>
    /** What a reader sees of a text: each run of words and each picture, with all that it stands in. */
    seen: (markdown: string) => string[]
    /** Puts a new editor on the page; `written` is what it has told last. */
    edit: (markdown: string, path?: string) => MarkdownEditor
    written?: string
  }
}

let shown: MarkdownEditor | undefined
window.markdown = await loadMarkdownEditor()
window.seen = markdown => {
  const body = window.markdown.markdownDom(markdown)
  const nodes = document.createTreeWalker(body)
  const runs: { place: string; words: string }[] = []
  while (nodes.nextNode()) {
    const node = nodes.currentNode as Text | Element
    const words = 'data' in node ? node.data.replace(/\s/g, '') : decodeURI(node.getAttribute('src') ?? '')
    const around: string[] = node.nodeName === 'HR' ? ['hr'] : []
    for (let outer = node.parentElement; outer && outer !== body; outer = outer.parentElement)
      if (!outer.matches('p, div, thead, tbody, label')) around.push(outer.localName)
    const place = around.sort().join(' ')
    if (runs.at(-1)?.place === place) runs.at(-1)!.words += words
    else if (words || node.nodeName === 'HR') runs.push({ place, words })
  }
  return runs.map(({ place, words }) => `${place}: ${words}`)
}
window.edit = (markdown, path = 'notes/a.md') => {
  shown?.destroy()
  window.written = undefined
  return (shown = window.markdown.createMarkdownEditor({
    element: document.getElementById('root')!,
    markdown,
    label: 'Text',
    editable: true,
    resource: { path },
    onChange: text => (window.written = text),
  }))
}
