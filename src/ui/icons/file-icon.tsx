/*
 * Draws a `use` element that refers to a shared symbol, in the version for the current theme, and
 * asks for the sprite once mounted.
 */
import { memo, useEffect } from 'react'
import { useThemeSystem } from '../../theme/theme-system'
import { mergeClassNames } from '../class-names'
import { getFileIconHref } from './file-icon-ids'
import { ensureFileIconSprite } from './file-icon-sprite'

type FileIconProps = { filePath: string; className?: string }

/** The coloured sign of a file's type, 16 px unless classes say otherwise. */
export const FileIcon = memo(function FileIcon({ filePath, className }: FileIconProps) {
  const themeVariant = useThemeSystem().currentTheme.metadata.variant
  // Each icon may ask, since the function loads the symbols once; it returns nothing, so it can
  // serve as the effect itself.
  useEffect(ensureFileIconSprite, [])
  return (
    <svg aria-hidden="true" focusable="false" className={mergeClassNames('block size-4 shrink-0', className)}>
      <use href={getFileIconHref(filePath, { themeVariant })} />
    </svg>
  )
})
