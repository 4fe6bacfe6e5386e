/**
 * Part of the English chat texts. chat.ts spreads it first, so a later part with the same key
 * would win.
 */
export const composer = {
} as const
