/**
 * The text that undo has led to, until somebody writes on. Another field that shows the same document undoes the same:
 * as one more change it would be the first thing to undo there, and the words would come back.
 */
export const lastUndo: { text?: string } = {}
