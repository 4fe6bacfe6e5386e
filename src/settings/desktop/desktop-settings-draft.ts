import { z } from 'zod'
import { create } from 'zustand'
import { settings, type SettingsRecord } from '../../contract/settings'
import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { callServer } from '../../runtime/call-server'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { rememberNativeFrame } from '../../runtime/native-frame'
import { captureRuntime } from '../../runtime/runtime-guard'
import { loadSettings } from '../../runtime/settings/settings-record'
import { signInWithPassword } from '../../runtime/sign-in/password'
import { explainFailure } from '../../sessions/describe-failure'
import { toast } from '../../ui/toast'
import { askBeforeRestart } from './ask-before-restart'

// The settings that hold from the next start of the desktop application on. They are saved together, and it restarts once.

type RestartSettings = Pick<
  SettingsRecord,
  'desktopLanAccessEnabled' | 'desktopClientMode' | 'desktopUiPassword' | 'desktopMacMenuBarEnabled' | 'desktopLinuxNativeFrame'
>

type DesktopSettingsDraft = {
  /** As the server has them. Null: not read yet, or they can't be read. */
  saved: SettingsRecord | null
  hasFailedToLoad: boolean
  /** Only what differs from that. An empty password removes the one there is. */
  draft: RestartSettings
  /** Proves that it is the owner who changes the password. */
  presentPassword: string
  isSaving: boolean
  error: string | null
}

const initial: DesktopSettingsDraft = { saved: null, hasFailedToLoad: false, draft: {}, presentPassword: '', isSaving: false, error: null }

export const useDesktopSettingsDraftStore = create<DesktopSettingsDraft>()(() => initial)

const { getState: get, setState: set } = useDesktopSettingsDraftStore

export async function loadDesktopSettingsDraft(): Promise<void> {
  set({ saved: null, hasFailedToLoad: false })
  const saved = await loadSettings()
  set({ saved, hasFailedToLoad: saved === null })
}

export const forgetDesktopSettingsDraft = () => set(initial)

export function changeDesktopSettingsDraft(change: RestartSettings): void {
  const { saved, draft } = get()
  const entries = Object.entries({ ...draft, ...change }) as [keyof RestartSettings, unknown][]
  const changed = entries.filter(([key, value]) => value !== undefined && value !== (saved?.[key] ?? settings[key].initial))
  set({ draft: Object.fromEntries(changed), error: null })
}

/** The network is let in only where it has to give a password. */
export function lacksPassword({ saved, draft }: Pick<DesktopSettingsDraft, 'saved' | 'draft'>): boolean {
  // Nobody is let in then, whatever was chosen before, and the user can't take that choice back.
  if (saved?.desktopLanAccessBlockedReason === 'enterprise-mode') return false
  const isOpen = draft.desktopLanAccessEnabled ?? saved?.desktopLanAccessEnabled
  const hasPassword = draft.desktopUiPassword === undefined ? saved?.hasDesktopUiPassword : draft.desktopUiPassword !== ''
  return isOpen === true && !hasPassword
}

export const enterPresentPassword = (presentPassword: string) => set({ presentPassword, error: null })

/** Another one, or none, is to take the place of the one there is. */
export function changesPassword({ saved, draft }: Pick<DesktopSettingsDraft, 'saved' | 'draft'>): boolean {
  return saved?.hasDesktopUiPassword === true && draft.desktopUiPassword !== undefined
}

export async function saveAndRestart(): Promise<void> {
  const { draft, isSaving } = get()
  if (isSaving) return
  const runtime = captureRuntime()
  set({ isSaving: true, error: null })
  try {
    if (!(await askBeforeRestart()) || !runtime.isCurrent()) return set({ isSaving: false })
    await commitDesktopSettingsDrafts(draft)
    if (!(await restartDesktopApp())) throw new Error(translateNow('settings.morvalen.desktopNetwork.error.savedRestartFailed'))
  } catch (error) {
    const message = explainFailure(error, translateNow('settings.morvalen.desktopNetwork.error.saveFailed'))
    set({ isSaving: false, error: message })
    // The user has left the page meanwhile, or the row with the button has gone with the change that is saved.
    const { saved, draft: left } = get()
    if (!saved || Object.keys(left).length === 0) toast.error(message)
  }
}

async function commitDesktopSettingsDrafts({ desktopUiPassword: password, ...others }: RestartSettings): Promise<void> {
  const runtime = captureRuntime()
  const changes = password === undefined ? others : { ...others, desktopUiPassword: password, presentUiPassword: get().presentPassword }
  await callServer('/api/config/settings', z.unknown(), { method: 'PUT', body: changes })
  // The window may begin with another server than the one that keeps it.
  if (others.desktopLinuxNativeFrame !== undefined) rememberNativeFrame(others.desktopLinuxNativeFrame)
  // A new password sends everybody away, but whoever has just chosen it need not give it again.
  if (password && runtime.isCurrent()) await signInWithPassword({ password, trustDevice: true })
  const { saved } = get()
  if (saved)
    set({
      draft: {},
      presentPassword: '',
      saved: { ...saved, ...others, ...(password !== undefined && { hasDesktopUiPassword: password !== '' }) },
    })
}

/** Whether the shell has taken it on. */
async function restartDesktopApp(): Promise<boolean> {
  const answer = await invokeDesktopCommand('desktop_restart_app').catch(() => null)
  return isRecord(answer) && answer.started === true
}
