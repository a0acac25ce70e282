/** The search service's key, and the secrets by which the app names itself to model vendors. */
const SECRET_SETTING = /^QUOR_\w+_(KEY|SECRET)$/i

/** The environment for programs that an agent runs: ours, less what only the app may know. */
export function withoutSecrets(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !SECRET_SETTING.test(name)))
}
