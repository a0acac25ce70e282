/**
 * Hex colours for groups, from red to pink.
 */
export const groupColors = ['#ef4444', '#f59e0b', '#22c55e', '#3b82f6', '#a855f7', '#ec4899']
