/**
 * Offers ways to update an incompatible remote server. The manual text ends in a colon, so the
 * instruction has to follow it.
 */
export const onboarding = {
  'onboarding.desktopRecovery.remoteIncompatible.updateServer': 'Update the server',
  'onboarding.desktopRecovery.remoteIncompatible.manualUpdate': 'Update it on the machine that it runs on:',
} as const
