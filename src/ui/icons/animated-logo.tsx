/*
 * Draws the logo as one SVG path, coloured by the variant of the current theme and scaled from a
 * 100 by 100 grid to the given size.
 */
import type { ComponentProps } from 'react'
import { useThemeSystem } from '../../theme/theme-system'
import { mergeClassNames } from '../class-names'

/** Line and dot of the mark, in the accent that each background can carry. */
const colors = { dark: { fill: '#edb449', stroke: '#edb449' }, light: { fill: '#cf901f', stroke: '#cf901f' } }

/** An M whose peak is a lamp. */
const mark = 'M18 76V36L50 62L82 36V76L74 76V52L50 72L26 52V76ZM50 17a9 9 0 1 0 .01 0Z'

type AnimatedLogoProps = Omit<ComponentProps<'svg'>, 'children'> & { width?: number; height?: number; isAnimated?: boolean }

export function AnimatedLogo({ className, width = 100, height = 100, isAnimated = false }: AnimatedLogoProps) {
  const { currentTheme } = useThemeSystem()
  // Any variant other than `light` gets the colours for dark backgrounds.
  const { fill, stroke } = colors[currentTheme.metadata.variant === 'light' ? 'light' : 'dark']
  // The stroke has the colour of the fill, so it widens the shape by 1.6 units on each side and
  // rounds its corners.
  return (
    <svg
      width={width}
      height={height}
      viewBox="0 0 100 100"
      fill="none"
      role="img"
      aria-label="Morvalen logo"
      className={mergeClassNames(className, isAnimated && 'mv-logo-entrance')}
    >
      <path d={mark} fillRule="evenodd" fill={fill} stroke={stroke} strokeWidth={3.2} strokeLinejoin="round" />
    </svg>
  )
}
