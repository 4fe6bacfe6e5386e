/**
 * Shared base classes of the chips; users append their own spacing and colours.
 */
export const chipClasses = 'inline-flex h-7 max-w-full min-w-0 items-center gap-1.5 rounded-md border border-border px-2 text-meta'
