/**
 * Offers to install the web application, with separate texts for an installation under way and one
 * that is finished.
 */
export const pwa = {
  'pwa.installPrompt.description': 'Morvalen can be installed like any other application.',
  'pwa.installPrompt.action': 'Install',
  'pwa.installPrompt.dismiss': 'No, thanks',
  'pwa.installPrompt.started': 'Morvalen is being installed',
  'pwa.installPrompt.installed': 'Morvalen is installed',
} as const
