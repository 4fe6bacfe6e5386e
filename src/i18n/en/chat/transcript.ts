/**
 * Part of the English chat texts, spread by chat.ts after all others but the work status, which
 * would win over an equal key.
 */
export const transcript = {
} as const
