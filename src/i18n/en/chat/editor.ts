/**
 * Part of the English chat texts, spread by chat.ts right after the composer's, whose keys it
 * would replace if they were the same.
 */
export const editor = {
} as const
