import { useContext } from 'react'
import { mixColors } from '../theme/colors'
import { useThemeSystem } from '../theme/theme-system'
import { MutedSurfaceContext } from './muted-surface'

export type SurfaceColors = { background: string; mutedSurface: string }

/** The colours of the surface a view lies on, for what must be drawn with colours instead of classes. */
export function useSurfaceColors(): SurfaceColors {
  const { currentTheme } = useThemeSystem()
  const isOnMutedSurface = useContext(MutedSurfaceContext)
  const { background, muted } = currentTheme.colors.surface
  if (!isOnMutedSurface) return { background, mutedSurface: muted }
  const isDark = currentTheme.metadata.variant === 'dark'
  return { background: isDark ? muted : mixColors(muted, background, 0.5), mutedSurface: background }
}
