import { mergeClassNames } from '../class-names'

// How tabs look and share their strip.

export type TabLook = {
  /** An underlined tab, or a raised pill on a recessed track in one of two heights. */
  variant: 'default' | 'active-pill' | 'animated'
  /** The strip scrolls, or its tabs share the width. */
  layoutMode: 'scrollable' | 'fit'
  pillSize: 'toolbar' | 'form'
  isPhone: boolean
}

export function isPillLook({ variant }: TabLook): boolean {
  return variant !== 'default'
}

/** The element around a tab, which decides on its width. */
export function tabFrameClasses(
  look: TabLook,
  { hasFolder, isIconOnly, isWide }: { hasFolder: boolean; isIconOnly: boolean; isWide: boolean },
): string {
  const isPill = isPillLook(look)
  if (look.layoutMode === 'scrollable') {
    const isCapped = !hasFolder && look.variant !== 'active-pill'
    return mergeClassNames('relative flex shrink-0', isCapped && 'max-w-56')
  }
  if (isWide) return 'relative flex flex-none'
  const keepsContent = isPill && !look.isPhone && !isIconOnly
  return mergeClassNames('relative flex min-w-0 flex-1 basis-0', keepsContent && 'min-w-max')
}

export function tabButtonClasses(look: TabLook): string {
  if (!isPillLook(look)) return mergeClassNames('h-full rounded-sm px-3', look.layoutMode === 'fit' && 'justify-center')
  return mergeClassNames(
    'animated-tabs__button pill-tabs__button justify-center rounded-sm px-2.5 font-medium',
    look.variant === 'animated' ? 'h-7' : look.isPhone ? 'h-[2.375rem]' : look.pillSize === 'form' ? 'h-7' : 'h-6',
  )
}
