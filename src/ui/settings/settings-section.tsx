/*
 * Gives settings pages their outline: a section with an `h2` and a group within it with an `h3`,
 * each with an optional header above its rows. The header is left out when there is nothing to put
 * in it, so that no empty gap stands above the content. Both only arrange what they are passed and
 * hold no state.
 */
import type { ReactNode } from 'react'
import { mergeClassNames } from '../class-names'
import { SettingsInfoTooltip } from './settings-info-tooltip'

// Settings pages are sections of groups and rows. `settingsItem`, "page.name", marks what the search of the settings jumps to.

type SettingsSectionProps = {
  /**
   * Text or a number becomes an `h2`; other nodes are placed as they are and have to bring their
   * own heading.
   */
  title?: ReactNode
  description?: ReactNode
  /** Stands behind the title. */
  titleAccessory?: ReactNode
  info?: ReactNode
  /** Stands at the far end of the header. */
  headerAction?: ReactNode
  /**
   * The rows and groups, stacked with a gap between them below the header.
   */
  children?: ReactNode
  /** Parts it from the section above. */
  divider?: boolean
  className?: string
  /**
   * For the box around the rows, while `className` is for the whole section.
   */
  contentClassName?: string
  settingsItem?: string
}

export function SettingsSection(props: SettingsSectionProps) {
  // `divider` is on unless told otherwise, so a section that needs no line above it has to pass
  // `false`.
  const { title, description, titleAccessory, info, headerAction, children, divider = true, className, contentClassName, settingsItem } = props
  // Keeps a title that is already an element from ending up as a heading inside another heading.
  const isPlainTitle = typeof title === 'string' || typeof title === 'number'
  return (
    <section
      data-settings-item={settingsItem}
      className={mergeClassNames('flex flex-col gap-4 pb-6', divider && 'border-t border-border pt-6', className)}
    >
      {Boolean(title || description || headerAction || info) && (
        <header className="flex items-start gap-4">
          <div className="flex min-w-0 grow flex-col gap-1">
            <div className="flex min-h-5 items-center gap-1.5">
              {isPlainTitle ? <h2 className="text-ui-header font-semibold">{title}</h2> : title}
              {titleAccessory}
              {info && <SettingsInfoTooltip>{info}</SettingsInfoTooltip>}
            </div>
            {description && <div className="text-meta text-muted-foreground">{description}</div>}
          </div>
          {headerAction && <div className="shrink-0">{headerAction}</div>}
        </header>
      )}
      <div className={mergeClassNames('flex flex-col gap-4', contentClassName)}>{children}</div>
    </section>
  )
}

/**
 * Picked from the section's props, so that the two can't drift apart. A group has no accessory,
 * header action or divider.
 */
type SettingsGroupProps = Pick<
  SettingsSectionProps,
  'title' | 'description' | 'info' | 'children' | 'className' | 'contentClassName' | 'settingsItem'
>

/** Rows that belong together within a section. */
export function SettingsGroup({ title, description, info, children, className, contentClassName, settingsItem }: SettingsGroupProps) {
  // Here any title is put into an `h3`, so in contrast to a section it should be text or inline
  // content without a heading of its own.
  return (
    <div data-settings-item={settingsItem} className={mergeClassNames('flex flex-col gap-3', className)}>
      {Boolean(title || description || info) && (
        <header className="flex flex-col gap-0.5">
          {title && (
            <div className="flex min-h-5 items-center gap-1.5">
              <h3 className="text-ui font-medium">{title}</h3>
              {info && <SettingsInfoTooltip>{info}</SettingsInfoTooltip>}
            </div>
          )}
          {description && <p className="text-meta text-muted-foreground">{description}</p>}
        </header>
      )}
      <div className={mergeClassNames('flex flex-col gap-3', contentClassName)}>{children}</div>
    </div>
  )
}
