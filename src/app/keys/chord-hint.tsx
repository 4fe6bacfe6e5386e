/*
 * Lists the second chords that can follow the one held in `useWaitingChord`, with the names of
 * their actions. It renders nothing while that chord is null, and sets it back to null itself once
 * `chordTimeout` has passed.
 */
import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { getActionNameKey } from '../../shell/shortcuts/action-names'
import { getShortcutBinding, listUsableShortcutActions } from '../../shell/shortcuts/actions'
import { chordText, parseShortcutBinding } from '../../shell/shortcuts/binding'
import { chordTimeout } from '../../shell/shortcuts/dispatcher'
import { KeyCap } from '../../shell/shortcuts/key-cap'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { useUIStore } from '../../shell/ui-store'
import { useWaitingChord } from './waiting-chord'

/** What can follow the first chord of two, for somebody who pauses after it. */
export function ChordHint() {
  const { t } = useI18n()
  const chord = useWaitingChord((state) => state.chord)
  // The cleanup stops the old timer when the chord changes. Otherwise the timer of an earlier
  // chord would clear a later one too soon.
  useEffect(() => {
    if (chord === null) return
    const timer = setTimeout(() => useWaitingChord.setState({ chord: null }), chordTimeout)
    return () => clearTimeout(timer)
  }, [chord])
  // Must stay below the effect, as hooks have to run in the same order on each render.
  if (chord === null) return null
  const { shortcutOverrides } = useUIStore.getState()
  const rows = listUsableShortcutActions().flatMap((action) => {
    const [first, second] = parseShortcutBinding(getShortcutBinding(action.id, shortcutOverrides)) ?? []
    const nameKey = getActionNameKey(action)
    // A binding of one chord has no `second` and drops out, as does one that can't be parsed.
    // While the first chord of `mod+k n` waits, that binding gives a row showing only `n`,
    // formatted.
    return first && second && nameKey && chordText(first) === chord ? { keys: formatShortcutBinding(chordText(second)), nameKey } : []
  })
  return (
    <div
      role="status"
      className="mv-opening mv-after-a-while pointer-events-none fixed inset-x-0 top-[min(12vh,7rem)] z-50 mx-auto w-fit rounded-lg"
    >
      <p className="mb-1.5 text-meta text-muted-foreground">{t('helpDialog.waitingChord', { keys: formatShortcutBinding(chord) })}</p>
      <ul className="flex flex-col gap-1">
        {rows.map(({ keys, nameKey }) => (
          <li key={nameKey} className="flex items-center gap-2">
            <KeyCap dir="ltr">{keys}</KeyCap>
            {t(nameKey)}
          </li>
        ))}
      </ul>
    </div>
  )
}
