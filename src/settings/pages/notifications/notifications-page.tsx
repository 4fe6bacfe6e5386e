/*
 * Puts together the notifications page: delivery, events and the templates for the texts. The page
 * holds the browser's permission in state and refreshes it whenever the window gets focus, while
 * the user's wish is a stored setting. Notices are on only when both agree, so switching them on
 * may first have to ask the browser. The sections say which rows exist, and the page supplies the
 * ones that need more than a switch. Templates appear only while notices are on, and not in the
 * phone shell.
 */
import { useEffect, useId, useState } from 'react'
import { builtInMessage, builtInTitles, type SessionNoticeKind } from '../../../contract/notifications'
import { useI18n } from '../../../i18n/i18n-provider'
import { getRuntimeApis } from '../../../runtime/apis'
import { isPhoneShell, isVSCodeWebView } from '../../../runtime/platform'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { Input } from '../../../ui/input'
import { toast } from '../../../ui/toast'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { PreferenceCard } from '../../../kit/preferences/preference-card'
import { changeSetting, useSetting } from '../../../kit/preferences/setting-values'
import { areNoticesOn, deliverySection, eventsSection, readPermission } from './notification-preferences'
import { usePhoneObstacle } from './phone-obstacle'
import { PushRow } from './push-row'

/**
 * Sets the order of the template rows; each kind is also the key of its entry in the stored
 * templates.
 */
const kinds: readonly SessionNoticeKind[] = ['completion', 'subtask', 'error', 'question']
/**
 * Only shown in the description of the card. A name added here is displayed but not filled in by
 * anything in this component.
 */
const placeholders = ['{project_name}', '{worktree}', '{branch}', '{session_name}', '{agent_name}', '{model_name}', '{last_message}']

export function NotificationsPage() {
  const { t } = useI18n()
  // The function itself is passed, so the permission is read for the first render and later
  // changes come through `setPermission`.
  const [permission, setPermission] = useState(readPermission)
  // The stored wish and the permission together, so the switch shows off when the browser refuses,
  // even if the setting is still true.
  const isOn = useUIStore(areNoticesOn)
  const want = (next: boolean) => changeSetting('nativeNotificationsEnabled', next)
  useEffect(() => {
    // The user may come back from the browser's own settings.
    const read = () => setPermission(readPermission())
    window.addEventListener('focus', read)
    return () => window.removeEventListener('focus', read)
  }, [])

  // Switching off, or on with the permission granted, saves at once. From "default" the browser is
  // asked first and the setting is saved only on "granted"; any other answer leaves it alone and
  // shows an error.
  async function choose(next: boolean): Promise<void> {
    if (!next || permission === 'granted') return want(next)
    if (permission === 'unsupported') return
    try {
      const answer = await Notification.requestPermission()
      // Kept whatever the answer is, since the hint and the disabled state of the switch follow
      // from it.
      setPermission(answer)
      if (answer === 'granted') return want(true)
      toast.error(t('settings.notifications.page.toast.permissionDenied.title'), {
        description: t('settings.notifications.page.toast.permissionDenied.description'),
      })
    } catch (error) {
      console.error('Failed to request notification permission:', error)
      toast.error(t('settings.notifications.page.toast.requestPermissionFailed'))
    }
  }

  return (
    <SettingsPageFrame
      title={t('settings.page.notifications.title')}
      description={t('settings.page.notifications.description')}
      showSaveStatus
    >
      <PreferenceCard
        section={deliverySection}
        own={{
          'notifications.enabled': <EnabledRow key="enabled" isOn={isOn} permission={permission} onChange={(next) => void choose(next)} />,
          'notifications.focused': <FocusedRow key="focused" />,
          'notifications.push': <PushRow key="push" />,
        }}
      />
      <PreferenceCard section={eventsSection} />
      {isOn && !isPhoneShell() && <Templates />}
    </SettingsPageFrame>
  )
}

type EnabledRowProps = { isOn: boolean; permission: ReturnType<typeof readPermission>; onChange: (isOn: boolean) => void }

/**
 * The switch is disabled where the browser can't notify or has refused, as a click could not
 * change either. With "default" it stays usable, because the click is what leads to the browser's
 * question.
 */
function EnabledRow({ isOn, permission, onChange }: EnabledRowProps) {
  const { t } = useI18n()
  const id = useId()
  const obstacle = usePhoneObstacle()
  // One hint for each permission, picked by the key at the end. Under "granted" the VS Code hint
  // comes first, and a phone obstacle is told only while notices are on. Without a hint the switch
  // also drops its `aria-describedby`, which would otherwise point at nothing.
  const hint = {
    granted: isVSCodeWebView()
      ? t('settings.notifications.page.delivery.vscodeHint')
      : isOn && obstacle
        ? t(`settings.notifications.page.delivery.${obstacle}`)
        : undefined,
    default: t('settings.notifications.page.delivery.browserPermissionHint'),
    denied: <span className="text-error">{t('settings.notifications.page.delivery.permissionDenied')}</span>,
    unsupported: t('settings.notifications.page.delivery.unsupported'),
  }[permission]
  return (
    <SettingsCardRow
      label={t('settings.notifications.page.delivery.enableLabel')}
      description={hint}
      labelId={id}
      descriptionId={`${id}hint`}
      settingsItem="notifications.enabled"
    >
      <ToggleSwitch
        aria-labelledby={id}
        aria-describedby={hint ? `${id}hint` : undefined}
        checked={isOn}
        disabled={permission === 'unsupported' || permission === 'denied'}
        onCheckedChange={onChange}
      />
    </SettingsCardRow>
  )
}

function FocusedRow() {
  const { t } = useI18n()
  const labelId = useId()
  // The setting has named modes, but the switch knows only on and off: "always" is on, and
  // anything else, also a value not yet known, shows as off.
  const [mode, setMode] = useSetting('notificationMode')
  return (
    <SettingsCardRow label={t('settings.notifications.page.delivery.focusedLabel')} labelId={labelId} settingsItem="notifications.focused">
      <Button variant="outline" size="sm" onClick={() => void sendTest()}>
        {t('settings.notifications.page.delivery.testAction')}
      </Button>
      <ToggleSwitch
        aria-labelledby={labelId}
        checked={mode === 'always'}
        onCheckedChange={(isAlways) => setMode(isAlways ? 'always' : 'hidden-only')}
      />
    </SettingsCardRow>
  )

  async function sendTest(): Promise<void> {
    // Looked up at the click. A runtime without notifications gets its own message, apart from a
    // test that was tried and failed.
    const notifications = getRuntimeApis()?.notifications
    if (!notifications) {
      toast.error(t('settings.notifications.page.toast.notificationsApiUnavailable'))
      return
    }
    const isShown = await notifications
      .notifyAgentCompletion({
        title: t('settings.notifications.page.testNotification.title'),
        body: t('settings.notifications.page.testNotification.body'),
      })
      .catch((error: unknown) => {
        console.error('Test notification failed:', error)
        // A rejection becomes false, so that an error and a notification that was not shown end in
        // the same message below, while the console keeps the cause.
        return false
      })
    if (isShown) toast.success(t('settings.notifications.page.toast.testNotificationSent'))
    else toast.error(t('settings.notifications.page.toast.testNotificationFailed'))
  }
}

function Templates() {
  const { t } = useI18n()
  const [templates, change] = useSetting('notificationTemplates')
  // Until the templates are known there is nothing to edit, and a field drawn now would have no
  // object to copy its change into. The return stands after the hooks, whose order must be the
  // same on every render.
  if (!templates) return null
  return (
    <SettingsCard
      title={t('settings.notifications.page.template.title')}
      description={
        <>
          {t('settings.notifications.page.template.variablesLabel')}{' '}
          {placeholders.map((name) => (
            <code key={name} dir="ltr" className="me-1.5 font-mono text-(--syntax-variable)">
              {name}
            </code>
          ))}
        </>
      }
    >
      {kinds.map((kind) => {
        // Builds one input for the title or the message of this kind. A change stores the whole
        // set anew: typing "Oops" as the title for "error" replaces only `error.title`, while its
        // message and the other three kinds are copied over. An empty field shows the built-in
        // text as its placeholder, with a title for each kind but one message for all.
        const field = (name: 'title' | 'message') => (
          <Input
            aria-label={t('common.labelled', {
              label: t(`settings.notifications.page.template.kind.${kind}`),
              value: t(`settings.notifications.page.template.field.${name}`),
            })}
            placeholder={name === 'title' ? t(builtInTitles[kind]) : builtInMessage}
            value={templates[kind][name]}
            onChange={(event) => change({ ...templates, [kind]: { ...templates[kind], [name]: event.target.value } })}
          />
        )
        // Both inputs are in the footer, below the label of the kind, and stand side by side once
        // the container is wide enough.
        return (
          <SettingsCardRow
            key={kind}
            label={t(`settings.notifications.page.template.kind.${kind}`)}
            footer={
              <div className="grid gap-2 pb-1 @xl:grid-cols-2">
                {field('title')}
                {field('message')}
              </div>
            }
          />
        )
      })}
    </SettingsCard>
  )
}
