const chip = 'inline-flex h-6 max-w-full items-center gap-1.5 rounded-md border bg-muted px-2 text-meta'

/** A file or a link as a small tile of its own, outside of any text. */
export const fileChipClasses = {
  chip,
  clickable: `mv-touch-target ${chip} hover:border-border-strong hover:bg-hover active:bg-active pointer-coarse:h-9`,
}
