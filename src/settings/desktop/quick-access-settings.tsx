/*
 * Loads the two global shortcuts from the desktop shell, shows their rows and carries out what the
 * user changes. Every change goes through `change`, which locks the rows, waits for the shell's
 * answer and shows the status it returns. New keys come from the recorder by way of `save`, which
 * also takes them away from whatever held them before. Keys of the global shortcuts live in the
 * shell, those of other actions in the saved shortcut overrides, so a conflict may have to be
 * settled in both places.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCard } from '../../kit/settings/settings-card'
import { findShortcutAction, type ShortcutOverrides } from '../../shell/shortcuts/actions'
import { isUnassignedShortcut, unassignedShortcutBinding } from '../../shell/shortcuts/binding'
import { findShortcutConflicts } from '../../shell/shortcuts/conflicts'
import { useUIStore } from '../../shell/ui-store'
import { saveShortcuts } from '../pages/shortcuts/change-shortcuts'
import { type RecorderRequest, ShortcutRecorder } from '../pages/shortcuts/shortcut-recorder'
import { type GlobalShortcutId, GlobalShortcutRow } from './global-shortcut-row'
import { QuakeModeSettings } from './quake-mode-settings'
import {
  getMiniChatGlobalShortcut,
  getQuakeMode,
  type GlobalShortcut,
  type QuakeMode,
  type QuakeModeChange,
  setMiniChatGlobalShortcut,
  setQuakeMode,
} from './shell-settings'

/** What brings the application forward from every other program. */
export function QuickAccessSettings() {
  const { t } = useI18n()
  // Null until the shell answers, and for good if it can't. The two statuses are independent: one
  // row can show without the other.
  const [miniChat, setMiniChat] = useState<GlobalShortcut | null>(null)
  const [quake, setQuake] = useState<QuakeMode | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [request, setRequest] = useState<RecorderRequest | null>(null)
  const own = useUIStore((state) => state.shortcutOverrides)
  // No error handling is needed here, because `askShell` turns a failed command into null.
  useEffect(() => {
    void getMiniChatGlobalShortcut().then(setMiniChat)
    void getQuakeMode().then(setQuake)
  }, [])
  if (!miniChat && !quake) return null

  // The shell's keys are laid over the app's own overrides, so that the recorder and the conflict
  // search see both kinds together.
  const overrides: ShortcutOverrides = {
    ...own,
    mini_chat_global: miniChat?.combo ?? unassignedShortcutBinding,
    quake_mode_global: quake?.combo ?? unassignedShortcutBinding,
  }
  /** Answers whether the shell has done it. */
  async function change<Status extends GlobalShortcut>(answer: Promise<Status | null>, show: (status: Status) => void): Promise<boolean> {
    setBusy(true)
    setError(null)
    // A failure arrives as null, not as a rejection, so the lines that unlock the rows are still
    // reached.
    const status = await answer
    setBusy(false)
    // A status with an error is shown as well, as it tells what the shell holds now, but the
    // change still counts as not done.
    if (status) show(status)
    const isDone = status !== null && !status.error
    if (!isDone) setError(t(`settings.morvalen.desktopNetwork.error.${status ? 'keysUnsupported' : 'notChanged'}`))
    return isDone
  }
  const changeQuake = (wanted: QuakeModeChange) => change(setQuakeMode(wanted), setQuake)
  const assign = (id: GlobalShortcutId, combo: string | null) =>
    id === 'quake_mode_global' ? changeQuake({ combo }) : change(setMiniChatGlobalShortcut(combo), setMiniChat)
  // For quake mode null means the shell's own keys, so having none takes the unassigned binding.
  // The mini chat has no such default, and null clears it.
  const remove = (id: GlobalShortcutId) => assign(id, id === 'quake_mode_global' ? unassignedShortcutBinding : null)

  async function save(id: GlobalShortcutId, binding: string): Promise<void> {
    if (isUnassignedShortcut(binding)) return void (await remove(id))
    // Worked out before anything changes, from the bindings of this render. Only exact matches
    // lose their keys.
    const losers = findShortcutConflicts(id, binding, overrides)
      .filter(({ kind }) => kind === 'exact')
      .map(({ action }) => action.id)
    // If the shell refuses the keys, nobody else loses theirs.
    if (!(await assign(id, binding))) return
    const other = losers.find((loser) => loser === 'mini_chat_global' || loser === 'quake_mode_global')
    // The system gives the same keys only once they are free.
    if (other && (await remove(other))) await assign(id, binding)
    // What is left belongs to the app itself and is unassigned in the saved overrides. The other
    // global shortcut was already dealt with in the shell.
    const here = losers.filter((loser) => loser !== other)
    if (here.length > 0)
      saveShortcuts((current) => ({ ...current, ...Object.fromEntries(here.map((loser) => [loser, unassignedShortcutBinding])) }))
  }
  // Setting a request hands the action to the recorder; closing the recorder sets it back to null.
  const edit = (id: GlobalShortcutId) => setRequest({ action: findShortcutAction(id)! })
  return (
    <SettingsCard title={t('settings.layout.general.quickAccess.title')} description={t('settings.layout.general.quickAccess.info')}>
      {miniChat && (
        <GlobalShortcutRow
          id="mini_chat_global"
          shortcut={miniChat}
          isBusy={isBusy}
          onEdit={edit}
          onReset={miniChat.combo ? remove : undefined}
        />
      )}
      {quake && <QuakeModeSettings quake={quake} isBusy={isBusy} onChange={changeQuake} onEdit={edit} />}
      {error && (
        <p role="alert" className="px-3.5 py-2.5 text-meta text-error">
          {error}
        </p>
      )}
      <ShortcutRecorder
        request={request}
        overrides={overrides}
        onSave={(id, binding) => void save(id as GlobalShortcutId, binding)}
        onClose={() => setRequest(null)}
      />
    </SettingsCard>
  )
}
