import { z } from 'zod'

/** GET /api/system/damaged-files: files of the server that could not be read since it started. */
export const damagedFilesSchema = z.object({ damagedFiles: z.array(z.object({
  file: z.string(),
  /** What it held is kept under this name. */
  keptAs: z.string().nullable(),
  /** Null: it was begun anew. */
  restoredFrom: z.enum(['copy']).nullable(),
})) })
export type DamagedFile = z.output<typeof damagedFilesSchema>['damagedFiles'][number]
