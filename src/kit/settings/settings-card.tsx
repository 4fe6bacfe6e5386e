import type { MouseEvent, ReactNode } from 'react'
import type { SettingKey } from '../../contract/settings'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../../ui/class-names'
import { useHasFailedToSave } from '../preferences/setting-values'

type SettingsCardProps = { title?: ReactNode; description?: ReactNode; settingsItem?: string; headerEnd?: ReactNode; children: ReactNode }

/** A section of a settings page: its title, and its rows in one frame with hairlines between them. */
export function SettingsCard({ title, description, settingsItem, headerEnd, children }: SettingsCardProps) {
  return (
    <section data-settings-item={settingsItem} className="flex flex-col gap-2.5 pt-7 first:pt-0">
      {(title || headerEnd) && (
        <header className="flex flex-wrap items-end justify-end gap-x-4 gap-y-2">
          <div className="flex min-w-0 flex-[1_1_10rem] flex-col gap-0.5">
            <h2 className="text-ui font-semibold">{title}</h2>
            {description && <p className="text-meta text-muted-foreground">{description}</p>}
          </div>
          {headerEnd}
        </header>
      )}
      <div className="divide-y divide-border rounded-lg border border-border bg-elevated">{children}</div>
    </section>
  )
}

type SettingsCardRowProps = {
  label: ReactNode
  description?: ReactNode
  settingsItem?: string
  /** For the control's `aria-labelledby` and `aria-describedby`. */
  labelId?: string
  descriptionId?: string
  isMuted?: boolean
  /** What the row changes. While the server doesn't have it, the row says so. */
  settings?: readonly SettingKey[]
  /** Below label and control, over the whole width. */
  footer?: ReactNode
  children?: ReactNode
}

/** The control stands beside its label, or below it where there is no room for both. */
export function SettingsCardRow(props: SettingsCardRowProps) {
  const { label, description, settingsItem, labelId, descriptionId, isMuted = false, settings, footer, children } = props
  return (
    <div data-settings-item={settingsItem} className="flex flex-col gap-3 px-3.5 py-2.5">
      <div className="flex min-h-7 flex-wrap items-center justify-end gap-x-6 gap-y-2 pointer-coarse:min-h-touch">
        <div
          className={mergeClassNames('flex min-w-0 flex-[1_1_12rem] flex-col gap-0.5', isMuted && 'text-muted-foreground')}
          onClick={pressSwitch}
        >
          <span id={labelId} className="text-ui font-medium">
            {label}
          </span>
          {description && (
            <span id={descriptionId} className="text-meta text-muted-foreground">
              {description}
            </span>
          )}
        </div>
        {children}
      </div>
      {settings && <NotSavedYet settings={settings} />}
      {footer}
    </div>
  )
}

/** The name and explanation of a row belong to its switch, as a label does. */
function pressSwitch({ currentTarget, target }: MouseEvent<HTMLElement>): void {
  const isOwnControl = target instanceof Element && target.closest('a, button, input') !== null
  if (isOwnControl || getSelection()?.isCollapsed === false) return
  currentTarget.parentElement?.querySelector<HTMLElement>(':scope > [role="switch"]')?.click()
}

function NotSavedYet({ settings }: { settings: readonly SettingKey[] }) {
  const { t } = useI18n()
  const hasFailed = useHasFailedToSave(settings)
  return hasFailed && <p className="text-meta text-error">{t('settings.common.status.notSavedYet')}</p>
}
