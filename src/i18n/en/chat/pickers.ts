/**
 * Part of the English chat texts, which chat.ts spreads into one object with the others; a key
 * here is looked up by its full name, without the name of this constant.
 */
export const pickers = {
} as const
