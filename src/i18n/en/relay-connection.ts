/**
 * Explains two ways in which the relay turns a window away. They stay apart because the remedies
 * differ: closing another device frees a place, while a mismatch of versions needs an update.
 */
export const relayConnection = {
  'relayConnection.limitReached.title': 'Too many devices use the relay',
  'relayConnection.limitReached.description':
    'Only so many can reach a server through it at a time. Close Morvalen on another device, then try again.',
  'relayConnection.refused.title': 'The relay does not let this window in',
  'relayConnection.refused.description': 'Morvalen here and the relay are of different times. Update Morvalen, then try again.',
} as const
