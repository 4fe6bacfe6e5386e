/*
 * German texts that ask whether a project's shared setup may run commands on this computer.
 */
import type { Dictionary } from '../translate'

/**
 * "Sie" in the description refers to "Einrichtung" in the title, so a title with another noun may
 * need another pronoun. {path} takes the file that holds the setup.
 */
export const projects: Dictionary = {
  'projects.sharedTrust.title': 'Der gemeinsamen Einrichtung dieses Projekts vertrauen?',
  'projects.sharedTrust.description': 'Sie steht in {path} und führt Befehle auf diesem Rechner aus. Wer diese Datei ändern kann, entscheidet, was läuft.',
  'projects.sharedTrust.setupCommands': 'Einrichtungsbefehle',
  'projects.sharedTrust.actions': 'Aktionen',
  'projects.sharedTrust.skip': 'Jetzt nicht',
  'projects.sharedTrust.trust': 'Vertrauen',
}
