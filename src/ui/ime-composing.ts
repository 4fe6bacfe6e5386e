type KeyPress = { isComposing?: boolean; keyCode: number }

/**
 * Whether a key press belongs to an input method that is composing text: Enter then takes a suggestion and Escape drops it,
 * and neither is meant for us. Takes the browser's event or React's.
 */
export function isImeComposing(event: KeyPress | { nativeEvent: KeyPress }): boolean {
  const { isComposing, keyCode } = 'nativeEvent' in event ? event.nativeEvent : event
  // Some browsers report the key that ends the composition as a usual one, but with this code.
  return Boolean(isComposing) || keyCode === 229
}
