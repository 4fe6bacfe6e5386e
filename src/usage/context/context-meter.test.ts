/*
 * Renders the meter to static HTML with a prepared usage and compares its accessible name.
 */
import { createElement, type PropsWithChildren } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it, vi } from 'vitest'
import { LocaleProvider } from '../../i18n/i18n-provider'
import { ContextMeter } from './context-meter'
import { type SessionContext, useContextUsage } from './use-context-usage'

// Vitest lifts this above the imports, so the meter already gets the mock when it loads.
vi.mock('./use-context-usage', () => ({ useContextUsage: vi.fn() }))
// Only the trigger's children remain, so no tooltip text gets into the markup.
vi.mock('../../ui/popups/tooltip', () => {
  const show = ({ children }: PropsWithChildren) => children
  return { Tooltip: show, TooltipTrigger: show, TooltipContent: () => null }
})

// 84,200 of 200,000 is 42.1%. If either number is missing, a dash stands in.
it.each<[SessionContext | null, string]>([
  [null, ''],
  [{ usedTokens: 84_200, limit: 200_000, outputLimit: null, cost: null }, 'Context: 42.1%'],
  [{ usedTokens: null, limit: 200_000, outputLimit: null, cost: null }, 'Context: —'],
  [{ usedTokens: 84_200, limit: null, outputLimit: null, cost: null }, 'Context: —'],
])('says how full the context is, as far as somebody knows: %o', (usage, name) => {
  // For null the meter draws nothing, the pattern finds no label, and the name falls back to ''.
  vi.mocked(useContextUsage).mockReturnValue(usage)
  const page = renderToStaticMarkup(createElement(LocaleProvider, null, createElement(ContextMeter)))
  expect(/aria-label="([^"]*)"/.exec(page)?.[1] ?? '').toBe(name)
})
