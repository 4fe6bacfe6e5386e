/** For a text field at the end of a page's row. Where there is no room for it beside the label, it takes the whole width. */
export const fieldWidth = 'w-full max-w-72 @max-[37rem]:max-w-none'
