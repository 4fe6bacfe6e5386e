/** Made while building, by scripts/icon-markup.mjs. */
declare module 'virtual:icon-markup' {
  /** What stands inside the `svg` element of each icon in icon-names.ts. */
  export const iconMarkup: Readonly<Record<string, string>>
}
