const openLayers =
  '[data-open]:is([role="dialog"]:not([data-slot="popover-content"]), [data-slot="dropdown-menu-content"], [data-slot="select-content"])'

/** Whether a dialog, menu or palette is open. Shortcuts that change the chat behind it wait until it is gone. */
export function isShortcutGuardActive(): boolean {
  return document.querySelector(openLayers) !== null
}
