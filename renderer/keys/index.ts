/** Whose a key is: the canvas's, a panel's, or a field's, also of one that is still to come or has been taken away. */

export { awaitField, hasTyped, isFieldAwaited, takeTyped } from './awaited-field.ts'
export {
  areOthersAtWork,
  assertNobodyWrites,
  besideTypist,
  byTypist,
  closeField,
  inUsersHands,
  isBusyIn,
  isLeftAlone,
  isWriting,
} from './beside-typist.ts'
export { isForCanvas } from './is-for-canvas.ts'
export {
  hasSteppedTo,
  isInChat,
  loseField,
  turnToCanvas,
  turnToPanel,
  undoDirection,
  usesSteps,
} from './user-place.ts'
