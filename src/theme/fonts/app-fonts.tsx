import { type ReactNode, useEffect, useInsertionEffect } from 'react'
import { useUIStore } from '../../shell/ui-store'
import { installZoomCommands } from '../zoom'
import { monoFontStack, uiFontStack } from './font-options'
import { loadMonoFont, loadUiFont } from './fonts'

/** Draws the page in the fonts the person has chosen, which go before those of the theme. */
export function useAppFontEffects(): void {
  const uiFont = useUIStore((state) => state.uiFont)
  const monoFont = useUIStore((state) => state.monoFont)
  const customUiFont = useUIStore((state) => state.customUiFont)
  const customMonoFont = useUIStore((state) => state.customMonoFont)

  // Before anything measures itself: afterwards the browser would have to lay out the whole page again.
  useInsertionEffect(() => {
    const uiStack = uiFontStack(uiFont, customUiFont)
    const monoStack = monoFontStack(monoFont, customMonoFont)
    void loadUiFont(uiFont)
    void loadMonoFont(monoFont)
    const { style } = document.documentElement
    for (const name of ['--font-sans', '--font-heading', '--font-family-sans']) style.setProperty(name, uiStack)
    for (const name of ['--font-mono', '--font-family-mono']) style.setProperty(name, monoStack)
    style.setProperty('--ui-regular-font-weight', '400')
    document.body.style.fontFamily = uiStack
  }, [uiFont, monoFont, customUiFont, customMonoFont])
}

/** Applies the person's text size and density. */
export function AppFontProvider({ children }: { children: ReactNode }) {
  const fontSize = useUIStore((state) => state.fontSize)
  const padding = useUIStore((state) => state.padding)
  const applyFontSize = useUIStore((state) => state.applyFontSize)
  const applyPadding = useUIStore((state) => state.applyPadding)

  useInsertionEffect(() => {
    applyFontSize()
    applyPadding()
  }, [fontSize, padding, applyFontSize, applyPadding])
  useEffect(installZoomCommands, [])
  return children
}
