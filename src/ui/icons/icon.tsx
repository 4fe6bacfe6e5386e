import { memo, type ComponentProps } from 'react'
import { mergeClassNames } from '../class-names'
import { ensureIconSymbol, type IconName } from './icon-sprite'

export type { IconName }

/** Icons that point along the line of text; the style sheet turns them round where text runs from right to left. */
const directionalIcons = new Set<IconName>([
  'arrow-left',
  'arrow-right',
  'arrow-left-s',
  'arrow-right-s',
  'arrow-go-back',
  'arrow-go-forward',
  'layout-left',
  'layout-right',
  'menu-fold-2',
  'send-plane',
  'send-plane-2',
])

export type IconProps = ComponentProps<'svg'> & { name: IconName }

/** 16 px and the colour of the text around it, unless classes say otherwise. Only one with an `aria-label` is read out. */
export const Icon = memo(function Icon({ name, className, ...props }: IconProps) {
  ensureIconSymbol(name)
  return (
    <svg
      className={mergeClassNames('mv-icon', className)}
      viewBox="0 0 24 24"
      xmlns="http://www.w3.org/2000/svg"
      {...(props['aria-label'] ? { role: 'img' } : { 'aria-hidden': 'true' })}
      data-directional={directionalIcons.has(name) ? '' : undefined}
      {...props}
    >
      <use href={`#mv-${name}`} />
    </svg>
  )
})
