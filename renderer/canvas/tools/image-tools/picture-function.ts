import type { z } from 'zod'
import type { Picture } from './picture.ts'

/** A function that every node with a picture offers to agents. It keeps nothing, so all nodes share one. */
export type PictureFunction<Schema extends z.ZodObject = z.ZodObject> = {
  name: string
  description: string
  parameters: Schema
  execute(picture: Picture, args: z.output<Schema>, signal: AbortSignal): unknown
}

export const pictureFunction = <Schema extends z.ZodObject>(
  told: Omit<PictureFunction<Schema>, 'execute'>,
  execute: PictureFunction<Schema>['execute'],
) => ({ ...told, execute }) as PictureFunction

/** Tells an agent that nothing has been ordered. */
export const prepared = { prepared: true, generationStarted: false }
