/**
 * Part of the English chat texts, reaching the whole English dictionary by two spreads, first in
 * chat.ts and then in en.ts.
 */
export const strips = {
} as const
