import type { RefObject } from 'react'
import { create } from 'zustand'
import type { SettingKey, SettingsRecord, SettingValue } from '../../contract/settings'
import { registerPageHideFlush } from '../../runtime/storage'
import { findScroller } from '../../ui/row-keys'
import { changeSetting, useSetting } from './setting-values'

// Text size and spacing move the very button that changes them. Used at once, they would take it from under the pointer, and the
// next press would hit something else.

const sizes: readonly SettingKey[] = ['fontSize', 'padding']
/** In milliseconds since the last press. */
const pause = 600

/** Chosen, and not used yet. */
const useChosenSizes = create<SettingsRecord>(() => ({}))
let timer: ReturnType<typeof setTimeout> | undefined

function applySizes(): void {
  clearTimeout(timer)
  const chosen = useChosenSizes.getState()
  for (const key of sizes) {
    const value = chosen[key]
    if (value !== undefined) changeSetting(key, value)
  }
  useChosenSizes.setState({}, true)
}

registerPageHideFlush(applySizes)

/** As `useSetting`, but a size of the whole page waits for the last press on its control, which then stays where it was. */
export function useSettledSetting<Key extends SettingKey>(
  key: Key,
  control: RefObject<HTMLElement | null>,
): ReturnType<typeof useSetting<Key>> {
  const [value, change] = useSetting(key)
  const chosen = useChosenSizes((all) => all[key])
  if (!sizes.includes(key)) return [value, change]
  const choose = (next: SettingValue<Key>) => {
    useChosenSizes.setState({ [key]: next })
    clearTimeout(timer)
    timer = setTimeout(() => {
      const place = endOf(control.current)
      applySizes()
      requestAnimationFrame(() => {
        if (control.current) findScroller(control.current).scrollTop += endOf(control.current) - place
      })
    }, pause)
  }
  return [chosen ?? value, choose]
}

const endOf = (element: Element | null) => element?.getBoundingClientRect().bottom ?? 0
