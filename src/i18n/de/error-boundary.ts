/*
 * German texts for the notice that stands in place of a failed part of the window.
 */
import type { Dictionary } from '../translate'

/**
 * The reader is addressed informally, with "Deine" and "Versuche"; a new text here should keep to
 * that. The description mentions copying the details, which is what the copy button offers.
 */
export const errorBoundary: Dictionary = {
  'errorBoundary.title': 'Dieser Teil des Fensters funktioniert nicht mehr',
  'errorBoundary.description': 'Deine Arbeit ist sicher. Versuche es noch einmal, oder kopiere die Details für eine Meldung.',
  'errorBoundary.actions.errorDetails': 'Details',
  'errorBoundary.actions.copy': 'Details kopieren',
  'errorBoundary.actions.copied': 'Kopiert',
  'errorBoundary.state.unknownError': 'Unbekannter Fehler',
  'errorBoundary.state.componentStackLabel': 'Komponenten:',
}
