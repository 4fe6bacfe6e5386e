/**
 * Part of the English chat texts, joined in by chat.ts. The const assertion keeps keys and texts
 * as exact, read-only types.
 */
export const tools = {
} as const
