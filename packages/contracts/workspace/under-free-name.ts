import { statusOf } from '#contracts/errors'

/**
 * Makes something new under a name that nothing has. Another writer may take that name at the same moment: then it gets
 * the next one. So `make` refuses with 409 what is taken and never replaces it, and `findFree` looks again when it hears
 * of a name that was refused. One that is still free was refused for another reason, which the caller hears.
 */
export async function underFreeName<Result>(
  findFree: (refused?: string) => string | Promise<string>,
  make: (name: string) => Promise<Result>,
) {
  let name = await findFree()
  for (;;) {
    try {
      return await make(name)
    } catch (error) {
      const next = statusOf(error) === 409 ? await findFree(name) : name
      if (next === name) throw error
      name = next
    }
  }
}
