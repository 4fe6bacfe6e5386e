/**
 * Part of the English chat texts. Since chat.ts joins all parts into one flat object, keys must be
 * unique across them, not just in here.
 */
export const messages = {
} as const
