/** Finds what lies open above the page: keys that are pressed in it are for it. */
export const openLayers = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]'
