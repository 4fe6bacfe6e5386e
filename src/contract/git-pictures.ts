import { z } from 'zod'

/** GET /api/git/pictures: a picture before and after its change, asked for as GET /diff is. Null: there was none, or it is too large. */
export const changedPicturesSchema = z.object({ before: z.string().nullable(), after: z.string().nullable() })
export type ChangedPictures = z.output<typeof changedPicturesSchema>
