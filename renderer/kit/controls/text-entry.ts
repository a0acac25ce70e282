/** What takes letters, or at least has keys of its own. */
export const TEXT_ENTRY =
  'input, textarea, select, [contenteditable]:not([contenteditable=false]), [role=textbox], [role=slider]'

/** Of these, the ones in which nobody writes, and that undo nothing themselves. */
export const DIAL =
  '[role=slider], input:is([type=range], [type=checkbox], [type=radio], [role=combobox][readonly])'
