/*
 * Builds the menu of a tab and moves the front from one panel to the next. The menu takes the
 * dock's panels as they are when it is built, and its entries work through the shared tabs object.
 * Closing and reopening show their failures to the user instead of throwing them.
 */
import { ElMessage } from 'element-plus'
import { showDocumentError } from '#renderer/documents/document-error'
import { translateUi } from '#renderer/i18n'
import type { MenuItem } from '#renderer/kit'
import type { DocumentTab, DocumentTabs } from './document-tabs.ts'

/** What can be done with a tab. */
export function tabMenu(tabs: DocumentTabs, tab: DocumentTab): MenuItem[] {
  const panel = tabs.panelOf(tab)
  if (!panel) return []
  const { panels } = tabs.dock.value!
  // "Close right" looks only at this group, while "close others" and "close all" take the panels
  // of the whole dock.
  const inGroup = panel.group.panels

  const close = (chosen: readonly { id: string }[]) => async () => {
    // Works on a copy, since the dock's own list may shrink with each close. A tab that can't be
    // saved shows its error and stays, and the rest still get their turn.
    for (const { id } of [...chosen]) await tabs.closeTab(id).catch(showDocumentError)
  }

  /** A file gets a second view. A node has only one, which moves. */
  const split = (direction: 'right' | 'below') => () => {
    const { id, document } = tab
    // A preview would give its place to the next one, and the split with it.
    tab.preview = false
    // The second view shares the document but needs an id of its own, because `addTab` refuses one
    // that is taken.
    if (document.context.resource.kind === 'file')
      tabs.addTab(
        { id: `${id}:${crypto.randomUUID()}`, document, preview: false },
        { position: { referencePanel: id, direction } },
      )
    else if (inGroup.length < 2)
      ElMessage.info(translateUi('画布节点只有一个视图，请先打开另一标签再移动到分屏'))
    else panel.api.moveTo({ group: panel.group, position: direction === 'right' ? 'right' : 'bottom' })
  }

  const item = (key: string, label: string, onSelect: () => unknown, heading?: '') => ({
    key,
    label,
    onSelect,
    heading,
  })
  return [
    ...(tab.preview ? [item('keepOpen', translateUi('保留打开'), () => (tab.preview = false))] : []),
    item('close', translateUi('关闭'), close([panel])),
    item('closeOthers', translateUi('关闭其他标签'), close(panels.filter(other => other !== panel))),
    item('closeRight', translateUi('关闭右侧标签'), close(inGroup.slice(inGroup.indexOf(panel) + 1))),
    item('closeAll', translateUi('关闭全部标签'), close(panels)),
    item('reopen', translateUi('重新打开已关闭标签'), () => tabs.reopen().catch(showDocumentError), ''),
    item('splitRight', translateUi('在右侧分屏'), split('right'), ''),
    item('splitDown', translateUi('在下方分屏'), split('below')),
  ]
}

/** Goes round at both ends. */
export function activateNeighbour({ dock }: DocumentTabs, by: 1 | -1) {
  const { panels, activePanel } = dock.value!
  // `at` counts negative indexes from the end: with five panels, going back from 0 gives -1, the
  // last, and going on from 4 gives 5 % 5 = 0. Without panels it finds nothing.
  panels.at((panels.indexOf(activePanel!) + by) % panels.length)?.api.setActive()
}
