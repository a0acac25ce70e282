/** The project whose files an operation works on. */
export type FileScope = { project: string }
