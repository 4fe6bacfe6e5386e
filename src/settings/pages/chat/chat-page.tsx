/*
 * The chat page of the settings: a choice of tabs above the preference cards of the chosen one.
 * The tab lives in a store outside the page and picks one of three tables of sections; each
 * section goes to a `PreferenceCard` along with a map of rows built by hand. Those rows read
 * settings through `useSetting` and exist where a plain control isn't enough, for instance because
 * two settings change together or a question comes first.
 */
import { useId, useState } from 'react'
import { useCallableModelProviders } from '../../../config/models/callable-providers'
import { useI18n } from '../../../i18n/i18n-provider'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { ModelField } from '../../../kit/settings/model-field'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { PreferenceCard } from '../../../kit/preferences/preference-card'
import { changeSetting, useSetting } from '../../../kit/preferences/setting-values'
import { assistanceSections, composerSections, messagesSections } from './chat-preferences'
import { chatSettingsTabs, useChatSettingsTabStore } from './chat-tab-store'
import { GoalCheckerRow } from './goal-checker-row'
import { SearchIndexRow } from './search-index-row'

/**
 * Indexed by the tab from the store, so each tab offered in `chatSettingsTabs` needs an entry
 * here.
 */
const sectionsOf = { messages: messagesSections, composer: composerSections, assistance: assistanceSections }

export function ChatSettingsPage() {
  const { t } = useI18n()
  const tab = useChatSettingsTabStore((state) => state.tab)
  const setTab = useChatSettingsTabStore((state) => state.setTab)
  // The keys have to equal the row ids in the tables of `chat-preferences`. Each card gets the
  // whole map, whichever tab is open. 'chat.group-activity' is a 'switch' in its table, not an
  // 'own' row, and has an entry here all the same.
  const own = {
    'chat.group-activity': <FoldWorkRow key="fold" />,
    'chat.enter-to-send': <EnterToSendRow key="enter" />,
    'chat.persist-drafts': <PersistDraftsRow key="drafts" />,
    'chat.readback-model': <ReadbackModelRow key="model" />,
    'chat.message-search-index': <SearchIndexRow key="index" />,
    'chat.session-goal-checker': <GoalCheckerRow key="checker" />,
  }
  return (
    <SettingsPageFrame title={t('settings.page.chat.title')} description={t('settings.page.chat.description')} showSaveStatus>
      <SettingsSegmentedControl
        aria-label={t('settings.page.chat.title')}
        className="mb-6"
        value={tab}
        options={chatSettingsTabs.map((value) => ({ value, label: t(`settings.layout.chat.tab.${value}`) }))}
        onChange={setTab}
      />
      <div>
        {sectionsOf[tab].map((section) => (
          <PreferenceCard key={section.title} section={section} own={own} />
        ))}
      </div>
    </SettingsPageFrame>
  )
}

/** Each of two settings can keep all steps in sight. */
function FoldWorkRow() {
  const { t } = useI18n()
  const id = useId()
  const [isGrouped, changeGrouping] = useSetting('groupTurnActivity')
  const [mode, changeMode] = useSetting('activityRenderMode')
  // The switch is on only if steps are grouped and the mode isn't 'summary'. Grouped with
  // 'summary' therefore shows as off, and switching on has to write 'collapsed' too, or the switch
  // would stay off. Switching off leaves the mode untouched.
  const change = (isOn: boolean) => {
    changeGrouping(isOn)
    if (isOn) changeMode('collapsed')
  }
  return (
    <SettingsCardRow
      label={t('settings.chat.groupActivity.label')}
      description={t('settings.chat.groupActivity.description')}
      labelId={`${id}label`}
      descriptionId={`${id}description`}
      settingsItem="chat.group-activity"
      settings={['groupTurnActivity', 'activityRenderMode']}
    >
      <ToggleSwitch
        aria-labelledby={`${id}label`}
        aria-describedby={`${id}description`}
        checked={isGrouped === true && mode !== 'summary'}
        onCheckedChange={change}
      />
    </SettingsCardRow>
  )
}

/** Until the user has chosen, Enter sends. */
function EnterToSendRow() {
  const { t } = useI18n()
  const [sends] = useSetting('enterToSend')
  // Tells a choice from a mere default. With `sends` false, the control shows 'enter' while this
  // is unset and 'modifier' once it is true.
  const [isConfigured] = useSetting('enterToSendConfigured')
  const label = t('settings.morvalen.visual.field.enterToSend')
  return (
    <SettingsCardRow
      label={label}
      description={t('settings.morvalen.visual.field.enterToSendHint')}
      settingsItem="chat.enter-to-send"
      settings={['enterToSend']}
    >
      <SettingsSegmentedControl
        aria-label={label}
        value={isConfigured && !sends ? 'modifier' : 'enter'}
        options={(['enter', 'modifier'] as const).map((value) => {
          return { value, label: t(`settings.morvalen.visual.option.enterToSend.${value}.label`) }
        })}
        onChange={(value) => {
          // Both writes belong together: without the second, choosing 'modifier' would leave the
          // control on 'enter'. Choosing 'enter' counts as a choice as well.
          changeSetting('enterToSend', value === 'enter')
          changeSetting('enterToSendConfigured', true)
        }}
      />
    </SettingsCardRow>
  )
}

/** Switching it off forgets what is written in other chats, here and on other devices. */
function PersistDraftsRow() {
  const { t } = useI18n()
  const labelId = useId()
  const [isOn, change] = useSetting('persistDraftMessages')
  // While the question is open the switch already shows off, though the setting is still on. After
  // a refusal it returns to on by itself, as nothing was written.
  const [isAsking, setAsking] = useState(false)
  // Switching on is written at once, since nothing is lost by it. Only switching off waits for
  // consent.
  async function choose(next: boolean): Promise<void> {
    if (next) return change(true)
    setAsking(true)
    const isConfirmed = await confirmQuestion.ask({
      title: t('settings.chat.persistDrafts.question'),
      message: t('settings.chat.persistDrafts.warning'),
      action: t('settings.chat.persistDrafts.forget'),
      destructive: true,
    })
    setAsking(false)
    if (isConfirmed) change(false)
  }
  return (
    <SettingsCardRow
      label={t('settings.morvalen.visual.field.persistDraftMessages')}
      description={t('settings.chat.persistDrafts.description')}
      labelId={labelId}
      settingsItem="chat.persist-drafts"
      settings={['persistDraftMessages']}
    >
      <ToggleSwitch aria-labelledby={labelId} checked={isOn === true && !isAsking} onCheckedChange={(next) => void choose(next)} />
    </SettingsCardRow>
  )
}

function ReadbackModelRow() {
  const { t } = useI18n()
  // The default covers a setting that is undefined, so the field gets a string even when no model
  // has been chosen.
  const [model = '', change] = useSetting('readbackModel')
  const callableProviders = useCallableModelProviders()
  const label = t('settings.readback.modelLabel')
  return (
    <SettingsCardRow
      label={label}
      description={t('settings.readback.modelDescription')}
      settingsItem="chat.readback-model"
      settings={['readbackModel']}
    >
      <ModelField
        label={label}
        model={model}
        clearLabel={t('settings.morvalen.defaults.actions.clear')}
        providerIds={callableProviders}
        onChange={change}
      />
    </SettingsCardRow>
  )
}
