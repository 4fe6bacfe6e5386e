// The look of menus. Menus that are built without React carry the same classes. They open at once; only their closing fades.

export const menuContentClasses =
  'mv-glass-popover max-h-(--available-height) min-w-32 max-w-(--available-width) overflow-y-auto overscroll-contain rounded-lg p-1 ' +
  'text-ui shadow-popup outline-none transition-opacity duration-100 ease-out data-instant:transition-none data-ending-style:opacity-0'

export const menuItemClasses =
  'flex min-h-7 cursor-default items-center gap-2 rounded-sm px-2 py-1 text-start outline-none select-none pointer-coarse:min-h-touch ' +
  'data-highlighted:bg-hover data-disabled:opacity-50 data-inset:ps-8 active:not-data-disabled:bg-active ' +
  'data-[variant=destructive]:text-error data-[variant=destructive]:data-highlighted:bg-error-background [&>.mv-icon:first-child]:opacity-75'

export const menuSubTriggerClasses = `${menuItemClasses} data-popup-open:bg-hover`

export const menuLabelClasses = 'px-2 pt-1.5 pb-1 text-meta font-medium text-muted-foreground'

export const menuSeparatorClasses = '-mx-1 my-1 h-px bg-border'
