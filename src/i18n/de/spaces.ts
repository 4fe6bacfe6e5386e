/*
 * The German warning about shared setup for a space, where commands run in the space and not on
 * the computer.
 */
import type { Dictionary } from '../translate'

/**
 * "Sie" needs a feminine noun before it, like "Einrichtung" in the title that projects.ts has for
 * the same question.
 */
export const spaces: Dictionary = {
  'spaces.sharedTrust.description': 'Sie steht in {path} und führt Befehle in diesem Space aus. Wer diese Datei ändern kann, entscheidet, was läuft.',
}
