/*
 * Gathers what an extension page is told about its surroundings into one memoized object.
 * `useFrameContext` reads the hooks and reduces session and status to plain values first, so the
 * object keeps its identity until one of the listed values changes. `useFrameTheme` memoizes the
 * theme part by itself, and `describeColors` flattens the app's nested palette into the token
 * names a page gets.
 */
import { useMemo } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useSessionRecord, useSessionStatus } from '../../sync/sync-hooks'
import { useUIStore } from '../../shell/ui-store'
import { monoFontStack, uiFontStack } from '../../theme/fonts/font-options'
import { deriveReadableColors } from '../../theme/readable-colors'
import type { ExpandedTheme } from '../../theme/theme-definition'
import { useThemeSystem } from '../../theme/theme-system'
import { hasDeviceStorage } from '../storage/device-storage'
import { useConnection } from '../state/connections-store'
import type { FrameContext, FrameSurface } from './frame-messages'

type Surroundings = {
  guestId: string
  surface: FrameSurface
  directory: string | null
  sessionId: string | null
} & Pick<FrameContext, 'item' | 'popover'>

/** All that a page is told about where it is. */
export function useFrameContext({ guestId, surface, directory, sessionId, item, popover }: Surroundings): FrameContext {
  const { locale } = useI18n()
  const theme = useFrameTheme()
  const { connection, settings } = useConnection(guestId)
  const { title, agent, model: modelRef } = useSessionRecord(sessionId, directory) ?? {}
  // Joined to a string, which compares by value: a new record with the same model gives no new
  // context. Provider "a" with model "b" becomes "a/b"; without a model it stays undefined.
  const model = modelRef && `${modelRef.providerID}/${modelRef.id}`
  const status = useSessionStatus(sessionId, directory)?.type
  // A retry counts as busy, so going from one to the other changes nothing for the page.
  const busy = status === 'busy' || status === 'retry'
  // A feature that doesn't apply has no key at all, rather than false. Without a session id
  // `session` is null; a session with a missing or blank title shows its id instead.
  return useMemo(
    () => ({
      theme,
      locale,
      directory,
      surface,
      connection,
      settings,
      item,
      popover,
      features: {
        ...(hasDeviceStorage() && { deviceStorage: true }),
        ...(surface === 'status' && { statusControls: true }),
        ...((surface === 'panel' || surface === 'page' || surface === 'status') && { popovers: true }),
      },
      session: sessionId === null ? null : { id: sessionId, title: title?.trim() || sessionId, busy, model, agent },
    }),
    [theme, locale, directory, surface, connection, settings, item, popover, sessionId, title, busy, model, agent],
  )
}

function useFrameTheme(): FrameContext['theme'] {
  const { currentTheme } = useThemeSystem()
  // The font size is a percentage of 16 pixels: 100 gives 16 and a radius of 9px, 125 gives 20 and
  // 11.25px.
  const rem = useUIStore(({ fontSize }) => (16 * fontSize) / 100)
  const font = useUIStore(({ uiFont, customUiFont }) => uiFontStack(uiFont, customUiFont))
  const mono = useUIStore(({ monoFont, customMonoFont }) => monoFontStack(monoFont, customMonoFont))
  return useMemo(
    () => ({
      mode: currentTheme.metadata.variant === 'dark' ? 'dark' : 'light',
      tokens: { ...describeColors(currentTheme), font, mono, radius: `${rem * 0.5625}px` },
    }),
    [currentTheme, rem, font, mono],
  )
}

/**
 * The names ending in `Text` take the derived tints, while `success`, `warning`, `error` and
 * `info` pass on the theme's status colors unchanged. Only `primaryForeground` has a fallback,
 * white.
 */
function describeColors(theme: ExpandedTheme): Record<string, string> {
  const { surface, interactive, primary, status, syntax } = theme.colors
  const { selectionForeground, tinted } = deriveReadableColors(theme)
  const { keyword, string, number, function: functionName, type, comment, variable, operator } = syntax.base
  return {
    background: surface.background,
    elevated: surface.elevated,
    foreground: surface.foreground,
    muted: surface.mutedForeground,
    subtle: surface.subtle,
    mutedSurface: surface.muted,
    elevatedForeground: surface.elevatedForeground,
    border: interactive.border,
    hover: interactive.hover,
    selection: interactive.selection,
    active: interactive.active,
    focus: interactive.focusRing,
    primary: primary.base,
    primaryForeground: primary.foreground ?? '#ffffff',
    selectionForeground,
    primaryText: tinted.primary,
    successText: tinted.success,
    warningText: tinted.warning,
    errorText: tinted.error,
    infoText: tinted.info,
    success: status.success,
    warning: status.warning,
    error: status.error,
    info: status.info,
    syntaxKeyword: keyword,
    syntaxString: string,
    syntaxNumber: number,
    syntaxFunction: functionName,
    syntaxType: type,
    syntaxComment: comment,
    syntaxVariable: variable,
    syntaxOperator: operator,
  }
}
