/**
 * English warning about a file at {path} whose commands run in a space.
 */
export const spaces = {
  'spaces.sharedTrust.description': 'It comes from {path} and runs commands inside this space. Anyone who can change that file decides what runs.',
} as const
