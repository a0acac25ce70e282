/** The environment for programs that an agent runs: ours, less what only the app may know. */
export function withoutSecrets(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(
    Object.entries(env).filter(([name]) => name.toUpperCase() !== 'QUOR_WEB_SEARCH_KEY'),
  )
}
