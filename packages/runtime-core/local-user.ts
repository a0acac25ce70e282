/** Rows and folders of project files name their owner. On a desktop that is always this one. */
export const LOCAL_USER = 'local'
