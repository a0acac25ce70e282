const name = 'x-quorvex-workspace'

/**
 * Marks the page's own calls. Pages of other origins can't send the header without asking first, so routes that
 * change data require it.
 */
export const workspaceRequestHeaders = () => ({ [name]: '1' })

/** `headers` has its names in lower case, as Node gives them. */
export function isWorkspaceRequest(headers: Readonly<Record<string, unknown>>) {
  return headers[name] === '1'
}
