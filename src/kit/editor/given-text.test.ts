/*
 * Plays a field and its owner against each other without a browser: a plain object holds the text
 * and says whether an input method is writing. Each test interleaves typing with texts from the
 * owner and checks what the field ends up with.
 */
import { expect, test } from 'vitest'
import { GivenText } from './given-text'

function openField(text: string) {
  const field = { text, isComposing: false }
  const given = new GivenText({
    getText: () => field.text,
    isComposing: () => field.isComposing,
    show: (shown) => void (field.text = shown),
  })
  const type = (typed: string, held: string) => {
    field.text = typed
    return given.noteChange(typed, held)
  }
  return { field, given, type }
}

test('what comes back late takes nothing from somebody who types on, but a text of its own is shown', () => {
  const { field, given, type } = openField('')
  type('a', '')
  type('ab', '')
  // Both 'a' and 'ab' are awaited here. The older one is dropped without being shown, and 'ab' is
  // still awaited.
  given.takeProperty('a')
  expect(field.text).toBe('ab')
  given.takeProperty('ab')
  given.takeProperty('')
  expect(field.text).toBe('')
})

test('an input method is not interrupted, and what it writes on counts more than what waited', () => {
  const { field, given, type } = openField('half a wo')
  field.isComposing = true
  given.show('')
  expect(field.text).toBe('half a wo')
  field.isComposing = false
  given.showWithheld()
  expect(field.text).toBe('')

  field.isComposing = true
  given.show('sent elsewhere')
  // The field was empty when the other text came, so typing discards that text.
  type('next', '')
  field.isComposing = false
  given.showWithheld()
  expect(field.text).toBe('next')

  field.isComposing = true
  given.show('next\n\ncame back')
  // The waiting text begins with 'next', so its remainder is put behind whatever is typed.
  for (const text of ['next o', 'next one']) expect(type(text, 'next')).toBe(`${text}\n\ncame back`)
  field.isComposing = false
  given.showWithheld()
  expect(field.text).toBe('next one\n\ncame back')
})

test('under an input method a field waits whether its words go along to the next owner, and else shows the text of that one', async () => {
  const { field, given } = openField('half a wo')
  field.isComposing = true
  given.changeOwner('')
  expect(field.text).toBe('half a wo')
  // The same words clear what waits before the queued microtask looks.
  given.show('half a wo')
  await Promise.resolve()
  expect(field.text).toBe('half a wo')
  given.changeOwner('another')
  await Promise.resolve()
  expect(field.text).toBe('another')
})
