/*
 * Explains why an address can't be shown, with an icon, a title that names its host, and a hint.
 * `FramedTab` renders it in place of the frame when `findObstacle` returns a reason.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { previewUrlHost } from '../../shell/context-panel/preview-urls'
import type { IconName } from '../../ui/icons/icon'
import { Placeholder } from '../../ui/placeholder'
import type { Obstacle } from './reachable-address'

/**
 * Typed as a record over `Obstacle`, so a new kind of obstacle doesn't compile until it has a
 * notice here.
 */
const notices: Record<Obstacle, { icon: IconName; title: TranslationKey; hint: TranslationKey }> = {
  'other-machine': { icon: 'server', title: 'contextPanel.browser.remoteLoopback.title', hint: 'contextPanel.browser.remoteLoopback.hint' },
  'isolated-space': { icon: 'box-3', title: 'contextPanel.browser.spaceLoopback.title', hint: 'contextPanel.browser.spaceLoopback.hint' },
  insecure: { icon: 'error-warning', title: 'contextPanel.browser.insecure.title', hint: 'contextPanel.browser.insecure.hint' },
}

/** In place of a page that would stay empty. */
export function ObstacleNotice({ obstacle, address }: { obstacle: Obstacle; address: string }) {
  const { t } = useI18n()
  const { icon, title, hint } = notices[obstacle]
  return (
    <Placeholder icon={icon} title={t(title, { url: previewUrlHost(address) })}>
      {t(hint)}
    </Placeholder>
  )
}
