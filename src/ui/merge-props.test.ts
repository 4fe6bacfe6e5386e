import { expect, test, vi } from 'vitest'
import { mergeProps } from './merge-props'

test('joins class names and styles, runs both handlers and else takes the primary value', () => {
  const calls: string[] = []
  const callAs = (name: string) => (text: string) => calls.push(`${name} ${text}`)
  const merged = mergeProps(
    { className: 'a', style: { color: 'red', margin: 0 }, onClick: callAs('primary'), id: 'one', type: 'submit' },
    { className: 'b', style: { color: 'blue' }, onClick: callAs('secondary'), id: 'two', title: 'kept' },
  )
  expect(merged).toMatchObject({ className: 'a b', style: { color: 'blue', margin: 0 }, id: 'one', type: 'submit', title: 'kept' })
  ;(merged.onClick as (text: string) => void)('click')
  expect(calls).toEqual(['primary click', 'secondary click'])
})

test('a handler only one of them has is kept as it is', () => {
  const onFocus = vi.fn()
  expect(mergeProps({ onClick: undefined }, { onFocus }).onFocus).toBe(onFocus)
})
