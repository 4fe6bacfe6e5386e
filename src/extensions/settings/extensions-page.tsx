/*
 * Renders the page on which extensions are added and managed. Typed text, the file picker and a
 * drop on the page all lead to install, which asks before it replaces anything, reloads the guests
 * and hands over to offerApproval if rights are open. The rows come from the guests store, which
 * is reloaded when the page mounts. The busy flag belongs to the page: AddCard gets it as a prop,
 * and drop checks it, so neither starts an installation while one runs.
 */
import { type DragEvent, useEffect, useRef, useState } from 'react'
import { useEnterpriseMode } from '../../config/enterprise-policy-store'
import { guestNeedsApproval } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsPageFrame } from '../../kit/settings/page-frame'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { getDesktopBridge, isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { captureRuntime } from '../../runtime/runtime-guard'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Input } from '../../ui/input'
import { PanelNotice } from '../../ui/panel-notice'
import { Placeholder } from '../../ui/placeholder'
import { toast } from '../../ui/toast'
import { findGuest, reloadGuests, useGuestsStore } from '../state/guests-store'
import { offerApproval } from './approval'
import { ExtensionRow, UnreadableRow } from './extension-row'
import { checkForUpdates, installExtension, type InstallSource, readInstallSource } from './install'

/** What came of the last attempt takes the place of what was said before. */
const noticeId = 'extension-installed'

export function ExtensionsPage() {
  const { t } = useI18n()
  const { guests, unreadable, status } = useGuestsStore()
  const [isBusy, setBusy] = useState(false)
  const [isOver, setOver] = useState(false)
  const isForbidden = useEnterpriseMode()
  useEffect(() => {
    void reloadGuests()
    // A failed check for updates is passed over silently; the list is loaded apart from it.
    checkForUpdates().catch(() => {})
  }, [])

  async function install(source: InstallSource, replace = false): Promise<boolean> {
    // Has to come before the first await, as it stands for the runtime that the installation was
    // started with.
    const runtime = captureRuntime()
    setBusy(true)
    const result = await installExtension(source, replace)
    // The busy state ends before the question below, so it does not last while the user decides. A
    // second pass sets it again.
    setBusy(false)
    // Neither a question nor an approval may reach the server that the window works with by now.
    if (!runtime.isCurrent()) return false
    if (!result.ok) {
      // With replace set, 'already-installed' is an error like the others, so the question comes
      // up at most once for an attempt.
      if (result.code !== 'already-installed' || replace) {
        toast.error(t('settings.extensions.toast.failed'), { id: noticeId, description: result.error })
        return false
      }
      // For the id 'tour' this gives the name of that guest if the store has it, otherwise 'tour'
      // itself, and '' if there is no id.
      const name = (result.id && findGuest(result.id)?.name) || result.id || ''
      const isWanted = await confirmQuestion.ask({
        title: t('settings.extensions.replace.title', { name }),
        message: t('settings.extensions.replace.message'),
        action: t('settings.extensions.replace.action'),
      })
      // A no gives false, so AddCard keeps what was typed. A yes runs everything once more with
      // replace set.
      return isWanted && install(source, true)
    }
    const { guest, replaced } = result
    // While a version still waits for approval, no success is announced; the offer below takes its
    // place.
    if (!guest.waiting)
      toast.success(t(replaced ? 'settings.extensions.toast.reinstalled' : 'settings.extensions.toast.added', { name: guest.name }), {
        id: noticeId,
      })
    // Comes before the offer, because the toast of offerApproval looks the guest up in the store
    // when its action is clicked.
    await reloadGuests()
    // Asked again, since the runtime may have changed during the reload. The installation itself
    // has succeeded, so the result is true either way.
    if (runtime.isCurrent() && (guest.waiting || guestNeedsApproval(guest))) offerApproval(guest)
    return true
  }

  // Also while it is busy: otherwise the browser would open the file in place of the application.
  const drop = (event: DragEvent) => {
    event.preventDefault()
    setOver(false)
    // Only the first item counts. A drop can be read only while its event is handled, so no await
    // may come before these reads.
    const [item] = event.dataTransfer.items
    const file = item?.getAsFile()
    if (isBusy || isForbidden || !item) return
    const isFolder = item.webkitGetAsEntry()?.isDirectory ?? false
    // The desktop application knows where it lies, and its server can read it there.
    const path = file && isDesktopLocalRuntime() ? getDesktopBridge()!.getPathForFile(file) : ''
    // A path is set only if there is a file, so file is not null here. Without a path, a folder is
    // turned away and an archive is handed over as a file. Dropped text has no file and ends at
    // the last message.
    if (path && (isFolder || isArchive(file!))) void install({ kind: 'input', input: path })
    else if (isFolder) toast.error(t('settings.extensions.toast.folderNeedsZip'))
    else if (file && isArchive(file)) void install({ kind: 'file', file })
    else toast.error(t('settings.extensions.toast.noArchive'))
  }

  // dragleave also fires when the pointer moves onto a child, so the highlight goes only if the
  // new target lies outside. A target of null counts as outside.
  return (
    <div
      className={`h-full ${isOver ? 'bg-selection/20' : ''}`}
      onDragOver={(event) => {
        // Without this the browser accepts no drop here, and onDrop is not called.
        event.preventDefault()
        setOver(true)
      }}
      onDragLeave={(event) => !event.currentTarget.contains(event.relatedTarget as Node | null) && setOver(false)}
      onDrop={drop}
    >
      <SettingsPageFrame title={t('settings.page.extensions.title')} description={t('settings.extensions.description')}>
        {isForbidden ? (
          <PanelNotice role="status">{t('settings.extensions.forbidden')}</PanelNotice>
        ) : (
          <AddCard isBusy={isBusy} install={install} />
        )}
        <SettingsCard title={t('settings.extensions.installed.title')} settingsItem="extensions.installed">
          {guests.length + unreadable.length === 0 && (
            <Placeholder icon={status === 'idle' ? undefined : 'puzzle'} isBusy={status === 'idle'} className="h-40">
              {status === 'failed' ? t('common.failure.noAnswer') : status === 'ready' && t('settings.extensions.installed.none')}
            </Placeholder>
          )}
          {guests.map((guest) => (
            <ExtensionRow key={guest.id} guest={guest} />
          ))}
          {unreadable.map((guest) => (
            <UnreadableRow key={guest.id} guest={guest} />
          ))}
        </SettingsCard>
      </SettingsPageFrame>
    </div>
  )
}

function isArchive({ name, type }: File): boolean {
  // Name or type is enough, as a browser may leave the type empty. 'Tour.ZIP' passes by its name,
  // and 'application/x-zip-compressed' by its type, since that pattern has no end anchor.
  return /\.zip$/i.test(name) || /^application\/(x-)?zip/.test(type)
}

type AddCardProps = { isBusy: boolean; install(source: InstallSource): Promise<boolean> }

function AddCard({ isBusy, install }: AddCardProps) {
  const { t } = useI18n()
  const [typed, setTyped] = useState('')
  const picker = useRef<HTMLInputElement>(null)
  const add = async () => {
    // The text is only checked here; install gets it as it was typed.
    if (!readInstallSource(typed)) return void toast.error(t('settings.extensions.add.wrong'), { id: noticeId })
    // The field is cleared only after a success, so a failed or declined attempt can be corrected.
    if (await install({ kind: 'input', input: typed })) setTyped('')
  }
  return (
    <SettingsCard settingsItem="extensions.add">
      <SettingsCardRow label={t('settings.extensions.add.title')} description={t('settings.extensions.add.description')}>
        <form
          className="flex w-full flex-wrap gap-2"
          onSubmit={(event) => {
            event.preventDefault()
            if (!isBusy) void add()
          }}
        >
          <Input
            dir="ltr"
            className="min-w-48 flex-1"
            aria-label={t('settings.extensions.add.title')}
            placeholder="https://example.org/extension.git"
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
          <Button type="submit" disabled={isBusy || !typed.trim()}>
            {t(isBusy ? 'settings.extensions.add.busy' : 'settings.extensions.add.action')}
          </Button>
          <Button variant="outline" disabled={isBusy} onClick={() => picker.current?.click()}>
            {t('settings.extensions.add.archive')}
          </Button>
          <input
            ref={picker}
            type="file"
            accept=".zip,application/zip"
            hidden
            onChange={({ target }) => {
              const [file] = target.files ?? []
              // Without the reset, picking the same file again would fire no change event. The
              // file is taken out first, because clearing the value also empties the list.
              target.value = ''
              if (file) void install({ kind: 'file', file })
            }}
          />
        </form>
      </SettingsCardRow>
    </SettingsCard>
  )
}
