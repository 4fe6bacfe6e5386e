/*
 * Draws the settings pages as grouped buttons and marks the current one with `aria-current`. That
 * attribute also drives the styling and the scrolling, and the search field looks for it when it
 * hands over the focus. The component keeps no selection of its own: a click goes to `onSelect`,
 * and the new page comes back as `current`.
 */
import { type KeyboardEvent, type MouseEvent, useEffect, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { SettingsPageSlug } from '../../shell/settings-pages'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { type SettingsPageEntry, settingsNavGroups } from '../page-registry'

type SettingsNavigationProps = {
  pages: readonly SettingsPageEntry[]
  current: string | null
  /**
   * Gets the click itself because the caller reads its count, which is 0 when a key pressed the
   * button.
   */
  onSelect: (slug: SettingsPageSlug, event: MouseEvent) => unknown
}

/**
 * Groups follow the order of `settingsNavGroups`, and pages keep their given order within a group.
 * A page whose group isn't in that list doesn't appear. A group with a single page has no heading.
 */
export function SettingsNavigation({ pages, current, onSelect }: SettingsNavigationProps) {
  const { t } = useI18n()
  const list = useRef<HTMLElement>(null)
  useEffect(() => {
    // Effects run after the render, so the mark is already on the new entry. With `current` null
    // nothing matches and the list stays where it is.
    list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [current])
  return (
    <nav ref={list} aria-label={t('settings.view.nav.aria')} className="flex flex-col gap-4 px-2 pb-4" onKeyDown={moveWithArrows}>
      {settingsNavGroups.map((group) => {
        const ofGroup = pages.filter((page) => page.group === group)
        return (
          ofGroup.length > 0 && (
            <div key={group}>
              {ofGroup.length > 1 && (
                <h2 className="px-2 pb-1 text-meta font-medium text-faint-foreground">{t(`settings.view.nav.group.${group}`)}</h2>
              )}
              <ul>
                {ofGroup.map(({ slug, icon, titleKey }) => (
                  <li key={slug}>
                    <button
                      type="button"
                      data-settings-page={slug}
                      aria-current={slug === current ? 'page' : undefined}
                      className={mergeClassNames(
                        'flex h-7 w-full scroll-mt-16 scroll-mb-4 items-center gap-2 rounded-md px-2 text-start text-ui text-muted-foreground pointer-coarse:h-touch',
                        'hover:bg-hover hover:text-foreground active:bg-active aria-[current]:bg-active aria-[current]:text-foreground',
                      )}
                      onClick={(event) => onSelect(slug, event)}
                    >
                      <Icon name={icon} className="size-4" />
                      <span className="truncate">{t(titleKey)}</span>
                    </button>
                  </li>
                ))}
              </ul>
            </div>
          )
        )
      })}
    </nav>
  )
}

/** Beside the Tab key, which goes through all pages on its way to the one that is shown. */
function moveWithArrows(event: KeyboardEvent): void {
  const entries = [...event.currentTarget.querySelectorAll('button')]
  // This is -1 when no entry has the focus; ArrowDown then goes to the first one.
  const place = entries.findIndex((entry) => entry === document.activeElement)
  // The ends don't wrap. With five entries, ArrowDown on the last gives 5 and ArrowUp on the first
  // gives -1; neither has an entry, so the focus stays.
  const next = { ArrowDown: place + 1, ArrowUp: place - 1, Home: 0, End: entries.length - 1 }[event.key]
  // Zero is a valid target, so only undefined means that the key isn't handled here.
  if (next === undefined) return
  event.preventDefault()
  entries[next]?.focus()
}
