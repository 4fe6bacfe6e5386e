/**
 * Part of the English chat texts. In chat.ts it comes after pickers and before strips, which
 * matters only if two parts share a key: the later one wins.
 */
export const requests = {
} as const
