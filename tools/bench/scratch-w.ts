/*
 * Runs the warm start comparison once and prints what it returns.
 */
import { compareWarmStart } from './warm-start.ts'
console.log(await compareWarmStart())
