import { z } from 'zod'

/** What went wrong with speech, beside the English sentence for it: the code of its text, and the fields that fill this. */
export const speechTrouble = z.looseObject({ code: z.string() })
export type SpeechTrouble = z.output<typeof speechTrouble>
