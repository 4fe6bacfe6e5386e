const modifierKeys = new Set(['Shift', 'Control', 'Alt', 'Meta'])

let last = { key: '', at: -Infinity }

globalThis.addEventListener?.(
  'keydown',
  ({ key }) => {
    if (!modifierKeys.has(key)) last = { key, at: performance.now() }
  },
  true,
)

/** The key that was last pressed in the application itself, and how many milliseconds ago. */
export function lastKeyPress(): { key: string; age: number } {
  return { key: last.key, age: performance.now() - last.at }
}
