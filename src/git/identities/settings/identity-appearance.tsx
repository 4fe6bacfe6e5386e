/*
 * Draws a button that shows an identity's current look and opens a popover with one grid of
 * colours and one of icons. It keeps no state: the look comes in from the caller, and each click
 * hands back just the part that was picked. The caller has to merge that part into what it holds,
 * as the identity form does with its draft.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { Popover, PopoverContent, PopoverTrigger } from '../../../ui/popups/popover'
import { IdentityIcon } from '../identity-icon'
import { identityColors, identityIcons } from '../identity-looks'

/**
 * Both are keys, not values to draw with: `color` is looked up among identityColors, `icon` among
 * identityIcons.
 */
type Look = { color: string; icon: string }

/** Icon and colour tell identities apart where there is no room for their names. */
export function AppearanceButton({ look, onChange }: { look: Look; onChange: (change: Partial<Look>) => void }) {
  const { t } = useI18n()
  const label = t('settings.gitIdentities.editor.appearance.aria')
  // The pressed look hangs on aria-pressed, so what is seen and what a screen reader says can't
  // drift apart.
  const choiceClasses =
    'grid size-8 place-items-center rounded-md hover:bg-hover aria-pressed:bg-active aria-pressed:ring-1 aria-pressed:ring-border-strong'
  // Colours are announced by position, the first entry as number 1, so reordering identityColors
  // renames them. Icons are announced by their key. Each icon is previewed in the colour now
  // chosen, because only `icon` is replaced in the look.
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button variant="outline" aria-label={label} title={label} className="w-8 px-0 pointer-coarse:size-touch">
          <IdentityIcon look={look} />
        </Button>
      </PopoverTrigger>
      <PopoverContent aria-label={label} className="flex flex-col gap-2">
        <div role="group" aria-label={t('settings.gitIdentities.editor.field.color')} className="grid grid-cols-7 gap-1">
          {Object.entries(identityColors).map(([color, value], index) => (
            <button
              key={color}
              type="button"
              aria-label={t('settings.gitIdentities.editor.field.colorNumber', { number: index + 1 })}
              aria-pressed={color === look.color}
              className={choiceClasses}
              onClick={() => onChange({ color })}
            >
              <span className="size-4 rounded-full" style={{ backgroundColor: value }} />
            </button>
          ))}
        </div>
        <div role="group" aria-label={t('settings.gitIdentities.editor.field.icon')} className="grid grid-cols-7 gap-1">
          {Object.keys(identityIcons).map((icon) => (
            <button
              key={icon}
              type="button"
              aria-label={icon}
              aria-pressed={icon === look.icon}
              className={choiceClasses}
              onClick={() => onChange({ icon })}
            >
              <IdentityIcon look={{ ...look, icon }} />
            </button>
          ))}
        </div>
      </PopoverContent>
    </Popover>
  )
}
