/*
 * German texts for the question asked before a link opens in another app.
 */
import type { Dictionary } from '../translate'

/**
 * Both descriptions begin with "Ihn", which refers to the link in the title. They make sense only
 * beneath it, and a title with a noun of another gender would break them.
 */
export const chat: Dictionary = {
  'chat.appLink.confirm.title': 'Diesen Link in einer anderen App öffnen?',
  'chat.appLink.confirm.description': 'Ihn öffnet die App, die für {scheme} zuständig ist.',
  'chat.appLink.confirm.descriptionPlain': 'Ihn öffnet eine andere App auf diesem Gerät.',
  'chat.appLink.confirm.cancel': 'Abbrechen',
  'chat.appLink.confirm.trustAndOpen': 'Solche immer öffnen',
  'chat.appLink.confirm.open': 'Öffnen',
}
