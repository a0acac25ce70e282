/**
 * The page's content policy forbids `eval`, with which schemas would compile themselves. Their library looks here when it
 * loads, so this runs before any schema; the first page has none, and needn't load it.
 */
Object.assign(globalThis, { __zod_globalConfig: { jitless: true } })
