/*
 * Shows a button that opens a folder in the chosen program, beside a menu to choose another, copy
 * the path or refresh the list. The programs come from the shared store, the choice from a
 * setting, and the two are matched by id. Mounting the chooser or opening its menu may start a
 * search; the store then redraws both as answers arrive.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useSetting } from '../../kit/preferences/setting-values'
import { isRecord } from '../../lib/is-record'
import { invokeDesktopCommand, isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { copyText } from '../../ui/copy-text'
import { Button } from '../../ui/button'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { toast } from '../../ui/toast'
import { findApplications, lookAgain, useInstalledApplications } from './installed-applications'
import type { Application } from './known-applications'

/** Opens the folder in another program of this computer. Only where the folder is on it, which that of an isolated space isn't. */
export function OpenInApplication({ directory }: { directory: string }) {
  // The test stands apart from Chooser so that no search starts where there is nothing to offer.
  return isDesktopLocalRuntime() && directory !== '' && spaceIdOfDirectory(directory) === null && <Chooser directory={directory} />
}

function Chooser({ directory }: { directory: string }) {
  const { t } = useI18n()
  const { applications, isStale, isSearching } = useInstalledApplications()
  const [chosenId, choose] = useSetting('openInAppId')
  // Several choosers may mount: findApplications listens once and doesn't start a search beside a
  // running one.
  useEffect(findApplications, [])
  const chosen = applications.find(({ id }) => id === chosenId)
  // The file manager comes first in the list and is there on every system, so it stands in for a
  // choice that can't be found.
  const current = chosen ?? applications[0]
  if (!current) return null
  // Before the chosen program is known, another one would open.
  const isKnown = chosenId !== undefined && (chosen !== undefined || !isSearching)

  const open = async (application: Application) => {
    const { id: appId, appName, label: app } = application
    // An answer without opened === true counts as a failure, even if the command itself went
    // through.
    const isOpened = (answer: unknown) => isRecord(answer) && answer.opened === true
    // A rejected command becomes false, so that the next one is tried and the person gets a
    // message in the end.
    const ask = (command: string, args: Record<string, unknown>) => invokeDesktopCommand(command, args).then(isOpened, () => false)
    // The second command is asked only if the first has not opened the folder; it goes by the name
    // alone, without the id.
    const isOpen =
      (await ask('desktop_open_in_app', { path: directory, appId, appName })) ||
      (await ask('desktop_open_path', { path: directory, appName }))
    if (!isOpen) toast.error(t('openInApp.toast.failed', { app }))
  }
  const label = t('openInApp.actions.openInAria', { app: current.label })
  return (
    <div className="flex items-center">
      <Tooltip>
        <TooltipTrigger asChild>
          <Button
            variant="ghost"
            size="icon"
            aria-label={label}
            className={isKnown ? 'size-6' : 'invisible size-6'}
            onClick={() => void open(current)}
          >
            <ApplicationIcon application={current} />
          </Button>
        </TooltipTrigger>
        <TooltipContent>{label}</TooltipContent>
      </Tooltip>
      <DropdownMenu onOpenChange={(isOpen) => isOpen && findApplications()}>
        <DropdownMenuTrigger asChild>
          <IconButton icon="arrow-down-s" label={t('openInApp.actions.chooseAppAria')} className="h-6 w-5" iconClassName="size-3.5" />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" data-work-status-popup="" className="max-h-[70vh] min-w-48 overflow-y-auto">
          <DropdownMenuItem
            onSelect={() => void copyText(directory).then((isCopied) => isCopied && toast.success(t('openInApp.toast.pathCopied')))}
          >
            <Icon name="file-copy" />
            {t('openInApp.actions.copyPath')}
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          {applications.map((application) => (
            <DropdownMenuItem
              key={application.id}
              onSelect={() => {
                // The choice is kept even if opening fails. The application is handed on directly
                // below, because current still holds the former choice until the next render.
                choose(application.id)
                void open(application)
              }}
            >
              <ApplicationIcon application={application} />
              <span className="grow">{application.label}</span>
              {application === current && <Icon name="check" />}
            </DropdownMenuItem>
          ))}
          {isSearching && (
            <DropdownMenuItem disabled>
              <Spinner className="size-4" />
              {t('openInApp.searching')}
            </DropdownMenuItem>
          )}
          {isStale && (
            <DropdownMenuItem onSelect={() => void lookAgain(true)}>
              <Icon name="refresh" />
              {t('openInApp.actions.refreshApps')}
            </DropdownMenuItem>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}

function ApplicationIcon({ application: { id, label, icon } }: { application: Application }) {
  const [hasFailed, setFailed] = useState(false)
  // An icon that can't be loaded gives way to the drawn ones below.
  if (icon && !hasFailed) return <img src={icon} alt="" className="size-4" onError={() => setFailed(true)} />
  // These two are offered even when the shell hasn't found them, and so may come without an icon.
  // Other programs fall back to the first letter of their label, as Z for Zed.
  if (id === 'finder' || id === 'terminal') return <Icon name={id === 'finder' ? 'folder' : 'terminal-box'} className="size-4" />
  return (
    <span aria-hidden className="grid size-4 place-items-center rounded-sm bg-active text-[10px] font-medium">
      {label[0]}
    </span>
  )
}
