import { useState } from 'react'
import type { Capability, Guest } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { toast } from '../../ui/toast'
import { reloadGuests } from '../state/guests-store'
import { askForApproval, useApprovalRequest } from './approval'
import { changeExtension } from './install'
import { rights } from './rights'

/** Asks for every right by its name. Nothing of the extension runs before. */
export function ApprovalDialog() {
  const guest = useApprovalRequest((state) => state.guest)
  return guest && <OpenDialog key={guest.askKey} guest={guest} />
}

function OpenDialog({ guest }: { guest: Guest }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const { id, name, version = '', ask, askKey } = guest
  const approve = async () => {
    setBusy(true)
    try {
      await changeExtension(id, { method: 'PUT', part: '/capabilities', body: { granted: ask.capabilities, askKey } })
      askForApproval(null)
    } catch (error) {
      toast.failure(t('settings.extensions.toast.approveFailed', { name }), error)
      setBusy(false)
    }
    await reloadGuests()
  }
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !isBusy && askForApproval(null)}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle>{t('settings.extensions.dialog.approveTitle', { name })}</DialogTitle>
          <DialogDescription>{t('settings.extensions.dialog.approveDescription', { name, version })}</DialogDescription>
        </DialogHeader>
        <RightList ask={ask} />
        <DialogFooter>
          <Button variant="ghost" disabled={isBusy} onClick={() => askForApproval(null)}>{t('settings.extensions.dialog.decline')}</Button>
          <Button disabled={isBusy} onClick={() => void approve()}>{t('settings.extensions.dialog.approve')}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/** The largest right first: no long list may stand between it and whoever approves. */
export function RightList({ ask }: { ask: Guest['ask'] }) {
  const sorted = [...ask.capabilities].sort((one, other) => Number(other === 'service') - Number(one === 'service'))
  return <ul className="flex flex-col gap-3">{sorted.map((capability) => <RightRow key={capability} capability={capability} ask={ask} />)}</ul>
}

function RightRow({ capability, ask }: { capability: Capability; ask: Guest['ask'] }) {
  const { t } = useI18n()
  const { icon, title, detail, list } = rights[capability]
  return (
    <li className="flex gap-3">
      <Icon name={icon} className={`mt-0.5 shrink-0 ${capability === 'service' ? 'text-warning' : 'text-muted-foreground'}`} />
      <div className="min-w-0">
        <p className="font-medium">{t(title)}</p>
        <p className="text-meta text-muted-foreground">{t(detail)}</p>
        {list?.(ask).map((entry) => <p key={entry} dir="ltr" className="text-start font-mono text-meta break-all">{entry}</p>)}
      </div>
    </li>
  )
}
