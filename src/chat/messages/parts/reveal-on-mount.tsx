import { type ReactNode, useState } from 'react'
import { mergeClassNames } from '../../../ui/class-names'

type RevealOnMountProps = { children: ReactNode; className?: string; forceAnimation?: boolean }

/** Lets its content rise into place. Whether it does is decided when it appears; the style sheet heeds reduced motion. */
export function RevealOnMount({ children, className, forceAnimation = false }: RevealOnMountProps) {
  const [isAnimated] = useState(forceAnimation)
  return <div className={mergeClassNames(isAnimated && 'mv-message-enter', className)}>{children}</div>
}
