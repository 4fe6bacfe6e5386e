import type { ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { keepFocus } from '../../ui/keep-focus'
import type { HeldModifiers } from '../canvas/keyboard-input'

type QuickKeysProps = {
  held: HeldModifiers
  onHold: (modifiers: HeldModifiers) => void
  onPress: (key: string) => void
}

const arrows = [
  ['ArrowLeft', 'arrow-left'],
  ['ArrowDown', 'arrow-down'],
  ['ArrowUp', 'arrow-up'],
  ['ArrowRight', 'arrow-right'],
] as const
/** On the screen they are two pages away. */
const characters = ['/', '-', '|', '~']

/** The keys that a keyboard on the screen lacks and no shell can do without. */
export function QuickKeys({ held, onHold, onPress }: QuickKeysProps) {
  const { t } = useI18n()
  const className = 'h-11 min-w-10 shrink-0 px-2 text-ui text-foreground aria-pressed:bg-active'
  const key = (name: string, label: string, content: ReactNode = label) => (
    <Button key={name} variant="ghost" className={className} aria-label={label} onClick={() => onPress(name)}>
      {content}
    </Button>
  )
  const modifier = (name: 'ctrl' | 'alt', label: string) => (
    <Button
      variant="ghost"
      className={className}
      aria-pressed={held[name] === true}
      onClick={() => onHold({ ...held, [name]: !held[name] })}
    >
      {label}
    </Button>
  )
  return (
    <div
      role="toolbar"
      aria-label={t('terminalView.quickKeys.label')}
      // In the order of a keyboard, whatever the language.
      dir="ltr"
      // To the edges of the panel, from which the terminal's text keeps away.
      className="-mx-2 -mb-1 flex shrink-0 overflow-x-auto border-t px-2 [scrollbar-width:none]"
      onMouseDown={keepFocus}
    >
      {key('Escape', t('terminalView.quickKeys.escape'))}
      {key('Tab', t('terminalView.quickKeys.tab'))}
      {modifier('ctrl', t('terminalView.quickKeys.control'))}
      {modifier('alt', t('terminalView.quickKeys.alt'))}
      {arrows.map(([name, icon]) => key(name, t(`terminalView.quickKeys.${name}`), <Icon name={icon} />))}
      {characters.map((character) => key(character, character))}
    </div>
  )
}
