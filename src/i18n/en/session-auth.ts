/**
 * Explains why a message was held back once the sign-in expired.
 */
export const sessionAuth = {
  'sessionAuth.expired.sendBlocked': 'Your sign-in has expired. Sign in again, then send the message.',
} as const
