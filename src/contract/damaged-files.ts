import { z } from 'zod'

export const damagedFile = z.object({
  file: z.string(),
  /** What it held is kept under this name. */
  keptAs: z.string().nullable(),
  /** Null: it was begun anew. */
  restoredFrom: z.enum(['copy']).nullable(),
})
export type DamagedFile = z.output<typeof damagedFile>

/** GET /api/system/damaged-files: files of the server that could not be read since it started. */
export const damagedFilesSchema = z.object({ damagedFiles: z.array(damagedFile) })
