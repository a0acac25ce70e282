import { config } from 'zod/v4/core'

/** The page's content policy forbids `eval`, with which schemas would compile themselves. Runs before any schema. */
config({ jitless: true })
