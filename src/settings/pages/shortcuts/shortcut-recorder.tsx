/*
 * Shows a dialog that takes new keys for one action by listening to key presses. The outer
 * component is open as long as there is a request and gives each opening a fresh inner one. The
 * inner one turns key events into a recording, has judgeBinding weigh it on each render, and shows
 * the remarks once the recording is settled. Saving passes the binding to onSave and then calls
 * onClose; storing it and setting the request back to null is up to the caller.
 */
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { getShortcutBinding, type ShortcutAction, type ShortcutOverrides } from '../../../shell/shortcuts/actions'
import { isUnassignedShortcut, normalizeShortcutBinding, unassignedShortcutBinding } from '../../../shell/shortcuts/binding'
import { spellShortcutBinding } from '../../../shell/shortcuts/labels'
import { emptyRecording, recordKey, type ShortcutRecording } from '../../../shell/shortcuts/recording'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../../ui/dialogs/dialog'
import { useShortcutSuspension } from '../../../ui/shortcut-suspension'
import { useLastShown } from '../../../ui/use-last-shown'
import { judgeBinding } from './judge-binding'
import { digitsOf, nameOf, ShortcutKeys } from './shortcut-keys'

export type RecorderRequest = {
  action: ShortcutAction
  /** Keys to begin with. */
  proposed?: string
}

type ShortcutRecorderProps = {
  request: RecorderRequest | null
  /** The keys that all actions have. Left out: those of this application. */
  overrides?: ShortcutOverrides
  /**
   * Comes before onClose. When the keys are cleared, the binding is the unassigned one.
   */
  onSave: (actionId: string, binding: string) => void
  onClose: () => void
}

/** Asks for new keys by having them pressed. */
export function ShortcutRecorder({ request, ...props }: ShortcutRecorderProps) {
  // The content is drawn from this and not from request, which is already null when the dialog is
  // told to close.
  const shown = useLastShown(request)
  // Each opening begins with nothing.
  const [seen, setSeen] = useState({ request, openings: 0 })
  // Setting state while rendering makes React start over at once, before the old content is
  // painted. Only a change to a real request counts: from null to A openings goes from 0 to 1,
  // back to null it stays 1, and with B it becomes 2. So the key holds still on closing, and the
  // next opening mounts new content with a new recording.
  if (request !== seen.request) setSeen({ request, openings: seen.openings + Number(request !== null) })
  useShortcutSuspension(request !== null)
  return (
    <Dialog open={request !== null} disablePointerDismissal onOpenChange={(open) => !open && props.onClose()}>
      {shown && <RecorderContent key={seen.openings} request={shown} {...props} />}
    </Dialog>
  )
}

/** After that long nobody is about to press a second chord. */
const secondChordTime = 1_500

function RecorderContent({
  request: { action, proposed },
  overrides: given,
  onSave,
  onClose,
}: ShortcutRecorderProps & { request: RecorderRequest }) {
  const { t } = useI18n()
  const keysRef = useRef<HTMLDivElement>(null)
  const remarksId = useId()
  const [recording, setRecording] = useState<ShortcutRecording>(() => {
    // Proposed keys are settled from the start: their remarks show at once, and no timer waits for
    // a second chord.
    return proposed ? { chords: proposed.split(' '), held: '', isSettled: true } : emptyRecording
  })
  const own = useUIStore((state) => state.shortcutOverrides)
  const overrides = given ?? own
  const { chords, held, isSettled } = recording
  const binding = normalizeShortcutBinding(chords.join(' '))
  const { remarks, isRefused, takesOver } = judgeBinding(action, binding, overrides, t)
  const isWaiting = chords.length > 0 && !isSettled
  // The timer starts with the first chord and depends on isWaiting alone, so other changes to the
  // recording don't start it again. It settles whatever the recording is by then, hence the update
  // by function. If the recording settles earlier or the dialog goes away, the timer is cleared.
  useEffect(() => {
    if (!isWaiting) return undefined
    const timer = setTimeout(() => setRecording((current) => ({ ...current, isSettled: true })), secondChordTime)
    return () => clearTimeout(timer)
  }, [isWaiting])

  const save = () => {
    // Keys are taken away with the clear button only, never by saving.
    if (isUnassignedShortcut(binding)) return
    // Settling comes before the check, so that the remarks appear even if nothing is saved. The
    // check below still sees isSettled as it was in this render. If another action has the keys, a
    // first try before the recording has settled only brings up the remark, and a second one
    // saves. Refused keys don't get past it however often it is tried.
    setRecording({ ...recording, isSettled: true })
    // Nobody has read yet that another action loses these keys.
    if (isRefused || (takesOver && !isSettled)) return
    onSave(action.id, binding)
    onClose()
  }
  const take = (event: KeyboardEvent) => {
    // Gets both key presses and releases. If the same object comes back, recordKey had no use for
    // the event, which the comparisons below rely on.
    const next = recordKey(recording, event.nativeEvent, action)
    const hasModifier = event.ctrlKey || event.metaKey || event.altKey
    // Escape, Tab and the like lead out of here.
    if (next === recording && !hasModifier && event.key !== 'Enter') return
    // From here on the event is kept from the browser and the dialog, even if the recording didn't
    // change, as with a modifier held down.
    event.preventDefault()
    event.stopPropagation()
    // Enter saves only when recordKey didn't take it, without modifiers and on a fresh press.
    // Repeats are left out because holding the key would otherwise run through both steps of
    // taking over keys in one go.
    if (next !== recording) setRecording(next)
    else if (event.key === 'Enter' && event.type === 'keydown' && !event.repeat && !hasModifier) save()
  }
  return (
    <DialogContent showCloseButton={false} initialFocus={keysRef} className="max-w-md">
      <DialogHeader>
        <DialogTitle>{t('settings.morvalen.keyboardShortcuts.dialog.title', { action: nameOf(action, t) })}</DialogTitle>
        <DialogDescription>
          {t(`settings.morvalen.keyboardShortcuts.dialog.${action.category === 'desktop' ? 'instructionsSingle' : 'instructions'}`)}
        </DialogDescription>
      </DialogHeader>
      <div
        ref={keysRef}
        // Screen readers leave the keys to what has this role.
        role="application"
        aria-label={t('settings.morvalen.keyboardShortcuts.dialog.recording')}
        aria-describedby={remarksId}
        tabIndex={0}
        className="flex h-16 items-center justify-center gap-1 rounded-lg border border-border bg-background text-muted-foreground focus:border-focus"
        onKeyDown={take}
        onKeyUp={take}
      >
        {chords.length > 0 && <ShortcutKeys action={action} binding={binding} />}
        {held && (
          <span className="opacity-60">
            <ShortcutKeys action={action} binding={held} />
          </span>
        )}
        {chords.length === 0 && !held && t('settings.morvalen.keyboardShortcuts.dialog.recording')}
      </div>
      <div id={remarksId} role="status" className="flex min-h-9 flex-col gap-1 text-meta text-muted-foreground">
        {chords.length > 0 && <span className="sr-only">{spellShortcutBinding(binding) + digitsOf(action)}</span>}
        {isSettled &&
          remarks.map((remark) => (
            <p key={remark} className={isRefused ? 'text-error' : undefined}>
              {remark}
            </p>
          ))}
      </div>
      <DialogFooter>
        <Button
          variant="ghost"
          size="sm"
          className="sm:me-auto"
          disabled={isUnassignedShortcut(getShortcutBinding(action.id, overrides))}
          onClick={() => {
            // Whatever has been recorded is ignored. The unassigned binding is saved as a value of
            // its own, since merely dropping the override would bring the default keys back.
            onSave(action.id, unassignedShortcutBinding)
            onClose()
          }}
        >
          {t('settings.morvalen.keyboardShortcuts.actions.clear')}
        </Button>
        <Button variant="outline" size="sm" onClick={onClose}>
          {t('settings.common.actions.cancel')}
        </Button>
        <Button size="sm" disabled={chords.length === 0 || (isSettled && isRefused)} onClick={save}>
          {t(
            takesOver && isSettled
              ? 'settings.morvalen.keyboardShortcuts.actions.takeOver'
              : 'settings.morvalen.keyboardShortcuts.actions.confirm',
          )}
        </Button>
      </DialogFooter>
    </DialogContent>
  )
}
