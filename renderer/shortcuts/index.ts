/** The keys that the user may choose. */

export {
  canvasShortcutCatalog,
  type CanvasShortcutId,
  type CanvasShortcuts,
  commandKey,
  defaultCanvasShortcuts,
  effectiveShortcuts,
  formatShortcut,
  isModifierOnly,
  isShortcutAllowed,
  matchesHeldShortcut,
  matchesShortcut,
  normalizeShortcut,
  shortcutFromEvent,
  shortcutKey,
  splitShortcutAlternatives,
} from './shortcuts.ts'
