import { z } from 'zod'

/**
 * Stands for what would be lost: another text as soon as anything of it has changed. Who asks the user whether it may go reads it
 * as the question opens, and sends it along with the answer. When it is another one by then, the server does nothing and refuses
 * with the code "CHANGED", and the user is asked anew. Null: it can't be read. Missing: nobody was asked.
 */
export const askedStateSchema = z.string().nullable().optional()
export type AskedState = z.output<typeof askedStateSchema>
