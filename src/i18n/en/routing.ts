/**
 * Tells the user that an unchecked request waits for their own decision.
 */
export const routing = {
  'routing.toast.safetySkipped': 'A request could not be checked and waits for you',
} as const
