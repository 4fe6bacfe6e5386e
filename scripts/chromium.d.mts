/**
 * Tells TypeScript callers the types of what chromium.mjs exports.
 */
export function findChromium(): string | null
export function findHeadlessShell(): string | null
export function installChromium(): Promise<boolean>
export const withoutOwnPages: string[]
