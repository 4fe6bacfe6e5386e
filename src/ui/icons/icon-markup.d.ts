/** Made while building, by scripts/vite/icon-markup.mjs. */
declare module 'virtual:icon-markup' {
  /** What stands inside the `svg` element of each icon in icon-names.ts. */
  export const iconMarkup: Readonly<Record<string, string>>
}

/** Made while building, by scripts/vite/file-icon-symbols.mjs. */
declare module 'virtual:file-icon-symbols' {
  /** A `symbol` for each icon in file-icon-tables.ts, and one more with "_light" behind its id. */
  export const fileIconSymbols: string
}
