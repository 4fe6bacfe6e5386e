/*
 * Shows the dialog in which the user grants an extension its rights, and the list of rights that
 * its settings row uses as well. The guest held by useApprovalRequest opens the dialog, and each
 * way out of it sets that guest to null through askForApproval. Approving sends the asked
 * capabilities with their askKey, then reloads the guests and compares keys to see whether the
 * question still stands. RightList builds its rows from the rights table and, given an earlier
 * approval, splits them into new and known ones.
 */
import { useState } from 'react'
import type { Capability, Guest } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { revealInName } from '../../lib/hidden-characters'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { toast } from '../../ui/toast'
import { findGuest, reloadGuests } from '../state/guests-store'
import { askForApproval, useApprovalRequest } from './approval'
import { changeExtension } from './install'
import { rights } from './rights'

/** Asks for every right by its name. Nothing of the extension runs before. */
export function ApprovalDialog() {
  const guest = useApprovalRequest((state) => state.guest)
  // The key belongs to what is being asked, with a waiting version going before the installed one.
  // Another ask therefore mounts a new OpenDialog, whose isBusy starts at false.
  return guest && <OpenDialog key={(guest.waiting ?? guest).askKey} guest={guest} />
}

function OpenDialog({ guest }: { guest: Guest }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const { id, name, waiting } = guest
  // A waiting version brings its own ask, askKey and version. Without one, the guest itself is
  // what gets approved.
  const { ask, askKey, version } = waiting ?? guest
  const approve = async () => {
    setBusy(true)
    try {
      // The askKey goes along so that the request names the very ask that was on screen.
      await changeExtension(id, { method: 'PUT', part: '/capabilities', body: { granted: ask.capabilities, askKey } })
      askForApproval(null)
    } catch (error) {
      toast.failure(t('settings.extensions.toast.approveFailed', { name }), error)
      // After a failure the dialog stays open and its buttons work again for another try. After a
      // success isBusy stays true, as the dialog is already closed.
      setBusy(false)
    }
    // Runs after success and failure alike, because the comparison below needs the guest as it is
    // after the reload.
    await reloadGuests()
    // The extension may ask for something else by now: that has to be looked at first.
    const present = findGuest(id)
    // A guest that has been removed gives undefined, which differs from the key on screen, so its
    // dialog closes too. With 'a' on screen and 'b' after the reload, the question is outdated.
    const isOutdated = (present?.waiting ?? present)?.askKey !== askKey
    // The identity check spares a request for another guest that came up during the reload.
    if (isOutdated && useApprovalRequest.getState().guest === guest) askForApproval(null)
  }
  // While the request runs, the dialog ignores attempts to close it and both buttons are disabled.
  // RightList gets the installed version's ask as approved only if a version is waiting; otherwise
  // all rights stand in one list.
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !isBusy && askForApproval(null)}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle className="wrap-anywhere">{t('settings.extensions.dialog.approveTitle', { name })}</DialogTitle>
          <DialogDescription>
            {t(waiting ? 'settings.extensions.dialog.updateDescription' : 'settings.extensions.dialog.approveDescription')}
          </DialogDescription>
        </DialogHeader>
        <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-1 text-meta">
          {version && (
            <>
              <dt className="text-muted-foreground">{t('settings.extensions.dialog.version')}</dt>
              <dd>
                <bdi>{version}</bdi>
              </dd>
            </>
          )}
          <dt className="text-muted-foreground">{t('settings.extensions.dialog.source')}</dt>
          <dd>
            <SourceOf guest={guest} />
          </dd>
        </dl>
        <RightList ask={ask} approved={waiting && guest.ask} />
        <DialogFooter>
          <Button variant="ghost" disabled={isBusy} onClick={() => askForApproval(null)}>
            {t('settings.extensions.dialog.decline')}
          </Button>
          <Button disabled={isBusy} onClick={() => void approve()}>
            {t('settings.extensions.dialog.approve')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/** Where its package came from. Names are chosen by whoever has made it. */
export function SourceOf({ guest: { origin, path } }: { guest: Guest }) {
  const { t } = useI18n()
  // The url goes before the path. With neither, the text says that the package was uploaded.
  const place = origin?.url ?? path
  return place ? (
    <span dir="ltr" className="font-mono break-all">
      {place}
    </span>
  ) : (
    t('settings.extensions.dialog.uploaded')
  )
}

type RightListProps = {
  ask: Guest['ask']
  /** What the user has approved before; what goes beyond it stands apart. Null: nothing. */
  approved?: Guest['ask'] | null
}

/** The largest right first: no long list may stand between it and whoever approves. */
export function RightList({ ask, approved = null }: RightListProps) {
  const { t } = useI18n()
  // Sorts a copy, since sort works in place and the array belongs to the guest. The result is 1 if
  // only other is 'service' and -1 if only one is; 0 keeps the given order. So ['a', 'service',
  // 'b'] becomes ['service', 'a', 'b'].
  const sorted = [...ask.capabilities].sort((one, other) => Number(other === 'service') - Number(one === 'service'))
  const rows = sorted.map((capability) => ({ capability, ask, added: approved && findAdded(capability, ask, approved) }))
  if (!approved)
    return (
      <ul className="flex flex-col gap-3">
        {rows.map((row) => (
          <RightRow key={row.capability} {...row} />
        ))}
      </ul>
    )
  // An empty array is truthy, so a right for which findAdded returns [] lands among the new ones.
  // Only null puts a right among the known ones.
  const groups = [
    { title: t('settings.extensions.dialog.new'), rows: rows.filter(({ added }) => added), isNew: true },
    { title: t('settings.extensions.dialog.known'), rows: rows.filter(({ added }) => !added), isNew: false },
  ]
  // A group without rows gives false, which React renders as nothing, so no heading stands alone.
  return groups.map(
    (group) =>
      group.rows.length > 0 && (
        <section
          key={group.title}
          aria-label={group.title}
          className={group.isNew ? 'rounded-lg border border-border-strong bg-elevated p-3' : 'px-3 text-muted-foreground'}
        >
          <h3 className="pb-2 text-meta font-semibold">{group.title}</h3>
          <ul className="flex flex-col gap-3">
            {group.rows.map((row) => (
              <RightRow key={row.capability} {...row} />
            ))}
          </ul>
        </section>
      ),
  )
}

/** Null: the right is as it was. A right that is new as a whole has nothing else to tell apart. */
function findAdded(capability: Capability, ask: Guest['ask'], approved: Guest['ask']): readonly string[] | null {
  if (!approved.capabilities.includes(capability)) return []
  const { list } = rights[capability]
  const known = list?.(approved) ?? []
  // A right without a list has [] on both sides and counts as unchanged once approved. With ['x']
  // approved and ['x', 'y'] asked, the result is ['y']; an entry that was dropped does not count
  // as a change.
  const added = (list?.(ask) ?? []).filter((entry) => !known.includes(entry))
  return added.length > 0 ? added : null
}

type RightRowProps = { capability: Capability; ask: Guest['ask']; added: readonly string[] | null }

/**
 * Here added decides only on the badges: null and [] both give none, and otherwise the entries in
 * it get one.
 */
function RightRow({ capability, ask, added }: RightRowProps) {
  const { t } = useI18n()
  const { icon, title, detail, list } = rights[capability]
  return (
    <li className="flex gap-3">
      <Icon name={icon} className={`mt-0.5 shrink-0 ${capability === 'service' ? 'text-warning' : 'text-muted-foreground'}`} />
      <div className="min-w-0">
        <p className="font-medium">{t(title)}</p>
        <p className="text-meta text-muted-foreground">{t(detail)}</p>
        {list?.(ask).map((entry) => (
          <p key={entry} className="flex flex-wrap items-center gap-x-2">
            {/* An endless command line pushes no other right out of sight. */}
            <span dir="ltr" className="max-h-40 overflow-y-auto text-start font-mono text-meta break-all">
              {revealInName(entry)}
            </span>
            {added?.includes(entry) && <StatusBadge tone="info">{t('settings.extensions.dialog.newEntry')}</StatusBadge>}
          </p>
        ))}
      </div>
    </li>
  )
}
