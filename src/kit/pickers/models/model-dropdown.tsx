/*
 * Fills the shared model list with what the composer's picker adds to it: rows at the top, a key
 * handler that is asked before the list's own, and a label for the thinking variant. Variants
 * stepped through with the side arrows stay in local state and reach the choice only when their
 * model is selected. The picker closes only if the choice accepts the model. Connecting a
 * provider, rows entered from outside and switching agents are offered only where the picker
 * stands for the window's choice.
 */
import { type KeyboardEvent, useState } from 'react'
import { formatVariantLabel } from '../../../config/agent-labels'
import type { ChosenVariant } from '../../../config/choices/selection-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { useSettingsPages } from '../../../shell/settings-pages'
import { getShortcutBinding } from '../../../shell/shortcuts/actions'
import { normalizeShortcutBinding } from '../../../shell/shortcuts/binding'
import { formatShortcutBinding } from '../../../shell/shortcuts/labels'
import { matchesShortcut } from '../../../shell/shortcuts/matching'
import { useUIStore } from '../../../shell/ui-store'
import { isPreviousAgentKey } from '../agents/pick-agent'
import { ModelList } from './model-list'
import type { LeadingRow } from './model-list-rows'
import { readModelPickerRows } from './model-picker-rows'
import { openProviderConnection } from './missing-model'
import { modelKey, type ModelListEntry } from './model-sections'
import { stepVariant } from './step-variant'
import type { ModelChoice } from './use-model-choice'
import { useAutoModelRows } from './use-model-sections'

type ModelDropdownProps = {
  choice: ModelChoice
  /** The controls stand for the window's choice, and not for one chat's own. */
  isWindowChoice: boolean
  onClose(): void
}

/** The content of the composer's model picker. Side arrows try a model's thinking variants before it is picked. */
export function ModelDropdown({ choice, isWindowChoice, onClose }: ModelDropdownProps) {
  const { t, direction } = useI18n()
  // By model key, so that each model keeps what was tried on it while the highlight moves on. On
  // selection a model without an entry here passes undefined, which means that no variant was
  // chosen.
  const [tried, setTried] = useState<Record<string, ChosenVariant>>({})
  const agentBinding = useUIStore((state) => normalizeShortcutBinding(getShortcutBinding('cycle_agent', state.shortcutOverrides)))
  const hasSettings = useSettingsPages(({ providers }) => providers !== undefined)
  // The test is for the key and not for the value: a variant that was tried can be empty, which is
  // shown as the default, and has to win over the one that the choice would give.
  const variantOf = (entry: ModelListEntry) => (modelKey(entry) in tried ? tried[modelKey(entry)] : choice.variantFor(entry))

  const leadingRows: LeadingRow[] = []
  if (hasSettings && isWindowChoice) {
    const onSelect = () => {
      onClose()
      openProviderConnection()
    }
    leadingRows.push({ key: 'add-provider', icon: 'add', label: t('chat.modelControls.addNewProvider'), onSelect })
  }
  if (isWindowChoice) leadingRows.push(...readModelPickerRows(onClose))
  // Contains a hook, so it has to stay outside of any condition, unlike the rows above it.
  leadingRows.push(...useAutoModelRows((model) => choice.pickModel(model) && onClose()))

  const handleKeyDown = (event: KeyboardEvent, entry: ModelListEntry | null) => {
    // Asked first, so a key that would fit both directions goes back.
    const isBack = isPreviousAgentKey(event)
    if (isWindowChoice && (isBack || matchesShortcut(event, agentBinding))) {
      choice.cycleAgent(isBack ? -1 : 1)
      return true
    }
    const variants = choice.variantsOf(entry)
    const isPlain = !event.shiftKey && !event.ctrlKey && !event.metaKey && !event.altKey
    // False hands the key on to the list. Arrows with a modifier are not taken, as Shift with an
    // arrow selects text in the search field.
    if (!entry || variants.length === 0 || !isPlain || (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight')) return false
    // Forward is the way the text runs: in a right-to-left language ArrowLeft steps by 1 and
    // ArrowRight by -1.
    const isForward = event.key === (direction === 'rtl' ? 'ArrowLeft' : 'ArrowRight')
    setTried({ ...tried, [modelKey(entry)]: stepVariant(variants, variantOf(entry), isForward ? 1 : -1) })
    return true
  }

  return (
    <ModelList
      providers={choice.providers}
      selectedModel={choice.model}
      leadingRows={leadingRows}
      isReorderable
      onSelect={(entry) =>
        choice.pickModel({ providerId: entry.providerId, modelId: entry.modelId }, tried[modelKey(entry)], { isRecent: true }) && onClose()
      }
      onActiveKeyDown={handleKeyDown}
      renderRowEnd={(entry, { isHighlighted, isSelected }) =>
        (isHighlighted || isSelected) &&
        entry.model.variants.length > 0 && (
          // The name of the model says more.
          <span
            aria-live="polite"
            className={`min-w-0 shrink-9999 truncate text-micro ${modelKey(entry) in tried ? 'font-medium' : 'text-muted-foreground'}`}
          >
            {t('chat.modelControls.thinkingWith', {
              variant: variantOf(entry) ? formatVariantLabel(variantOf(entry)) : t('chat.modelControls.default'),
            })}
          </span>
        )
      }
      renderHints={(entry) => (
        <>
          {isWindowChoice && (
            <bdi>{t('chat.modelControls.keyboardHintSwitchAgent', { shortcut: formatShortcutBinding(agentBinding) })}</bdi>
          )}
          {choice.variantsOf(entry).length > 0 && <bdi>{t('chat.modelControls.keyboardHintThinking')}</bdi>}
        </>
      )}
    />
  )
}
