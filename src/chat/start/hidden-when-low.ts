/**
 * Beside the keyboard of a phone held sideways there is only room for the composer. Where it lies over the window, that keeps its
 * height.
 */
export const hiddenWhenLow = '[@media(max-height:18rem)]:hidden [@media(max-height:26rem)]:in-[.mv-keyboard-open]:hidden'
