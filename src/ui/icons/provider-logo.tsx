import { useReducer } from 'react'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../class-names'
import { Icon } from './icon'
import { iconNames } from './icon-names'
import { providerLogoSources } from './provider-logos'

/** Every answer names its provider: an address that has failed is not asked again for each of them. */
const failedSources = new Set<string>()

function useProviderLogo(providerId: string | null | undefined) {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const src = providerLogoSources(providerId).find((source) => !failedSources.has(source)) ?? null
  const onError = () => {
    if (src) failedSources.add(src)
    redraw()
  }
  return { src, onError, hasLogo: src !== null }
}

const classesBySource = new Map<string, string>()

/** All elements of one rule share its image. */
function classShowing(src: string): string {
  const known = classesBySource.get(src)
  if (known) return known
  const name = `mv-provider-logo-${classesBySource.size}`
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(`.${name} { background: url(${JSON.stringify(src)}) center / contain no-repeat }`)
  document.adoptedStyleSheets.push(sheet)
  classesBySource.set(src, name)
  return name
}

type ProviderLogoProps = {
  providerId: string
  alt?: string
  className?: string
  onError?(): void
  /** Shows the provider's own logo even where the user has chosen an icon for it. */
  ignoreCustomIcon?: boolean
  /** Only decoration, in rows that come and go: an image would be loaded anew for each of them. */
  asBackground?: boolean
}

export function ProviderLogo({ providerId, alt, className, onError, ignoreCustomIcon = false, asBackground }: ProviderLogoProps) {
  const chosen = useUIStore((state) => (ignoreCustomIcon ? undefined : state.customProviderIcons[providerId]))
  const logo = useProviderLogo(providerId)
  const fallback = !logo.src && /^command[-_ ]?code$/i.test(providerId.trim()) ? 'terminal-box' : undefined
  const icon = (chosen && iconNames.find((name) => name === chosen)) || fallback
  if (icon) return <Icon name={icon} className={mergeClassNames('text-muted-foreground', className)} />
  if (!logo.src) return null
  if (asBackground) return <span className={mergeClassNames('size-4 shrink-0 dark:invert', classShowing(logo.src), className)} />
  return (
    <img
      src={logo.src}
      alt={alt ?? `${providerId} logo`}
      className={mergeClassNames('size-4 shrink-0 object-contain dark:invert', className)}
      loading="eager"
      decoding="async"
      fetchPriority="high"
      draggable={false}
      onError={() => {
        logo.onError()
        onError?.()
      }}
    />
  )
}
