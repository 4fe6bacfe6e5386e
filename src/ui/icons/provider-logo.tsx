import { useReducer } from 'react'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../class-names'
import { Icon } from './icon'
import { iconNames } from './icon-names'
import { providerLogoSources } from './provider-logos'

/** Every answer names its provider: an address that has failed is not asked again for each of them. */
const failedSources = new Set<string>()

export function useProviderLogo(providerId: string | null | undefined) {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const src = providerLogoSources(providerId).find((source) => !failedSources.has(source)) ?? null
  const onError = () => {
    if (src) failedSources.add(src)
    redraw()
  }
  return { src, onError, hasLogo: src !== null }
}

type ProviderLogoProps = {
  providerId: string
  alt?: string
  className?: string
  onError?(): void
  /** Shows the provider's own logo even where the user has chosen an icon for it. */
  ignoreCustomIcon?: boolean
}

export function ProviderLogo({ providerId, alt, className, onError, ignoreCustomIcon = false }: ProviderLogoProps) {
  const chosen = useUIStore((state) => (ignoreCustomIcon ? undefined : state.customProviderIcons[providerId]))
  const logo = useProviderLogo(providerId)
  const fallback = !logo.src && /^command[-_ ]?code$/i.test(providerId.trim()) ? 'terminal-box' : undefined
  const icon = (chosen && iconNames.find((name) => name === chosen)) || fallback
  if (icon) return <Icon name={icon} className={mergeClassNames('text-muted-foreground', className)} />
  if (!logo.src) return null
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
