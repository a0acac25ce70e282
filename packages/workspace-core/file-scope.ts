/** Whose files an operation works on. */
export type FileScope = { userId: string; project: string }
