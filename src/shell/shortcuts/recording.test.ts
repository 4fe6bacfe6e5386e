/*
 * Plays key presses into recordKey and compares the chords that remain with the expected binding.
 * Each step of a script sends its keydowns in order and its keyups in reverse, and every answer
 * becomes the recording for the next event, so a case covers a whole sequence.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { findShortcutAction } from './actions'
import { emptyRecording, recordKey } from './recording'

afterEach(() => vi.unstubAllGlobals())

/**
 * The order matters: press takes the four event flags from these names by position.
 */
const modifierKeys: Record<string, string> = { ctrl: 'Control', shift: 'Shift', alt: 'Alt', meta: 'Meta' }

/** "ctrl+k" presses and lets go Control and K; "wait" stands for the time after which no second chord is expected. */
function press(actionId: string, steps: string) {
  const action = findShortcutAction(actionId)!
  const down = new Set<string>()
  let recording = emptyRecording
  const send = (type: string, key: string) => {
    const [ctrlKey, shiftKey, altKey, metaKey] = Object.keys(modifierKeys).map((name) => down.has(name))
    const event = {
      type,
      key,
      code: '',
      keyCode: 0,
      repeat: false,
      ctrlKey: ctrlKey!,
      shiftKey: shiftKey!,
      altKey: altKey!,
      metaKey: metaKey!,
    }
    recording = recordKey(recording, event, action)
  }
  for (const step of steps.split(' ')) {
    if (step === 'wait') recording = { ...recording, isSettled: recording.chords.length > 0 }
    const names = step === 'wait' ? [] : step.split('+')
    for (const name of names) {
      // The set changes before the event is sent, so a modifier's own keydown already carries its
      // flag and its keyup no longer does.
      if (name in modifierKeys) down.add(name)
      send('keydown', modifierKeys[name] ?? name)
    }
    for (const name of names.toReversed()) {
      down.delete(name)
      send('keyup', modifierKeys[name] ?? name)
    }
  }
  return recording.chords.join(' ')
}

// After "ctrl+k ctrl+b" both places are taken, so Control+J starts over as "mod+j". After a wait,
// a plain "b" still becomes the second chord, but one with Control begins a new binding.
test.each([
  ['toggle_sidebar', 'ctrl+shift+Y', 'mod+shift+y'],
  ['toggle_sidebar', 'ctrl+k b', 'mod+k b'],
  ['toggle_sidebar', 'ctrl+k wait b', 'mod+k b'],
  ['toggle_sidebar', 'ctrl+k ctrl+b ctrl+j', 'mod+j'],
  ['toggle_sidebar', 'ctrl+k wait ctrl+j', 'mod+j'],
  ['toggle_sidebar', 'ctrl+k b Backspace Backspace alt+,', 'alt+comma'],
  ['toggle_sidebar', 'meta+F2', 'super+f2'],
  ['toggle_sidebar', 'F2', 'f2'],
  ['toggle_sidebar', 'b shift+B Tab ctrl+shift', ''],
  ['toggle_sidebar', 'ctrl+k Enter Tab Escape', 'mod+k'],
  ['cycle_agent', 'Tab Tab', 'tab'],
  ['mini_chat_global', 'ctrl+alt+k b ctrl+alt+j', 'mod+alt+j'],
  ['switch_session_tab', 'ctrl+alt', 'mod+alt'],
  ['switch_session_tab', 'ctrl+alt shift+alt', 'shift+alt'],
  ['switch_session_tab', 'ctrl+j', 'mod+j'],
  ['switch_session_tab', 'shift', ''],
])('%s, pressed: %s', (action, steps, binding) => {
  expect(press(action, steps)).toBe(binding)
})

test('on Apple systems Command is the primary modifier, and Control another one', () => {
  vi.stubGlobal('navigator', { platform: 'MacIntel' })
  expect(press('toggle_sidebar', 'ctrl+meta+b')).toBe('mod+ctrl+b')
})
