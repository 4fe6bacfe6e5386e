import type { SimpleMarkdownRenderer } from './markdown-renderer'

/** Null until something has loaded it. From then on every text is drawn at once. */
export const loadedRenderer: { current: typeof SimpleMarkdownRenderer | null } = { current: null }
