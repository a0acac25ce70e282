export type { DocumentHost, FileMutation, NodeAddress } from './document-host.ts'
export type { DocumentWorkspace } from './use-document-workspace.ts'

/** The panel with a project's files and their editors. It takes `directory`, `host` and `active`. */
export const loadDocumentWorkspace = async () => (await import('./document-workspace.vue')).default

/** The field for texts as they are written, with undo of its own. */
export const loadTextField = async () => (await import('./views/plain-text/text-field.vue')).default
