/*
 * Shows the speech models of the server's machine as two radio lists, one for listening and one
 * for speaking. Both lists hand their models, their part of the server's status and their setting
 * to `ModelChoices`, which draws the rows and decides how downloading or removing a model affects
 * the choice. `ModelControl` shows what can be done with one model in its present state. Status
 * and requests come from the `SpeechModels` object that the caller passes in; the choice itself is
 * kept in settings.
 */
import { type ReactNode, useId } from 'react'
import {
  findModel,
  type ListeningModel,
  listeningModels,
  type SpeakingModel,
  speakingModels,
  type SpeechModelState,
} from '../../../contract/speech-models'
import { formatFileSize } from '../../../i18n/file-size'
import { useI18n } from '../../../i18n/i18n-provider'
import { translateFailure } from '../../../i18n/translate-failure'
import { StatusBadge } from '../../../ui/badges'
import { Button } from '../../../ui/button'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'
import { Spinner } from '../../../ui/spinner'
import { useReadingStore } from '../../../voice/reading/reading-store'
import { toggleReading } from '../../../voice/reading/toggle-reading'
import { ChoiceRow } from '../../agent/kit/fields/choice-row'
import { RetryRow } from '../../../kit/settings/retry-row'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { useSetting } from '../../../kit/preferences/setting-values'
import type { SpeechModels } from './use-speech-models'

/** The models on the server's machine that write down what is said. */
export function ListeningModelList({ models }: { models: SpeechModels }) {
  // The first entry of `listeningModels` gets the badge for the recommended one, so the order of
  // that list matters.
  const { t } = useI18n()
  // The setting may be unset. `findModel` turns it into a model of the list, and the id of that
  // model is what gets marked as chosen, not the raw setting.
  const [chosen = '', choose] = useSetting('sttLocalModel')
  const describe = ({ id, languages, accuracy, speed }: ListeningModel) => (
    <span className="flex flex-wrap items-center gap-x-4 gap-y-1">
      {id === listeningModels[0].id && <StatusBadge>{t('settings.voice.page.stt.recommended')}</StatusBadge>}
      <ModelMeter label={t('settings.voice.page.stt.meta.accuracy')} value={accuracy} />
      <ModelMeter label={t('settings.voice.page.stt.meta.speed')} value={speed} />
      {t(`settings.voice.page.stt.languages.${languages}`)}
    </span>
  )
  return (
    <ModelChoices
      models={models}
      settingsItem="voice.local-model"
      label={t('settings.voice.page.field.model')}
      list={listeningModels}
      states={(status) => status.models}
      describe={describe}
      chosen={findModel(listeningModels, chosen).id}
      choose={choose}
    />
  )
}

/** The voices on the server's machine. */
export function SpeakingModelList({ models }: { models: SpeechModels }) {
  const { t, locale } = useI18n()
  // Identifies this component's sample in the shared reading store. `isTrying` compares against
  // it, so the button says "stop" for its own sample and not while some other text is read.
  const sampleKey = useId()
  const [chosen = '', choose] = useSetting('localTtsModelId')
  const isTrying = useReadingStore(({ reading }) => reading?.key === sampleKey)
  const chosenId = findModel(speakingModels, chosen).id
  const sample = { text: t('settings.voice.page.field.sample') }
  // Drawn for the chosen voice alone, and by `ModelChoices` just when that model is installed. A
  // model with a single voice gets no voice menu, but can still be tried.
  const voiceControls = ({ id, voices }: SpeakingModel) =>
    id === chosenId && (
      <div className="flex items-center gap-1.5 ps-6">
        {voices.length > 1 && <VoiceSelect voices={voices} />}
        <Button variant="outline" size="sm" className="pointer-coarse:h-touch" onClick={() => toggleReading(sampleKey, sample)}>
          {t(isTrying ? 'chat.messageBody.tts.stop' : 'settings.voice.page.field.try')}
        </Button>
      </div>
    )
  return (
    <ModelChoices
      models={models}
      settingsItem="voice.voice"
      label={t('settings.voice.page.field.voice')}
      list={speakingModels}
      states={(status) => status.ttsModels}
      chosen={chosenId}
      choose={choose}
      describe={({ language }: SpeakingModel) => new Intl.DisplayNames([locale], { type: 'language' }).of(language)}
      renderInstalled={voiceControls}
    />
  )
}

function VoiceSelect({ voices }: Pick<SpeakingModel, 'voices'>) {
  const { t } = useI18n()
  // The setting holds a position in the list, not a name, so reordering a model's voices changes
  // which one is meant. The position is shared by the models: if 5 is stored and the new model has
  // three voices, `voices[5]` is undefined and the first voice is shown.
  const [value = 0, change] = useSetting('localTtsVoiceId')
  const { name } = voices[value] ?? voices[0]!
  return (
    <Select value={name} onValueChange={(next) => change(voices.findIndex((voice) => voice.name === next))}>
      <SelectTrigger aria-label={t('settings.voice.page.field.voice')}>
        <SelectValue>{name}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        {voices.map((voice) => (
          <SelectItem key={voice.name} value={voice.name}>
            {voice.name}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

type ModelChoicesProps<Model> = {
  models: SpeechModels
  settingsItem: string
  label: string
  list: readonly Model[]
  /**
   * Picks this list's part of a loaded status. The `Extract` leaves out "loading" and "error", so
   * it can be called just after those two have been dealt with.
   */
  states: (status: Extract<SpeechModels['status'], object>) => SpeechModelState[]
  describe: (model: Model) => ReactNode
  /** Below one that can be used. */
  renderInstalled?: (model: Model) => ReactNode
  /**
   * The id of a model in `list`, already resolved by the caller.
   */
  chosen: string
  choose: (id: string) => void
}

function ModelChoices<Model extends ListeningModel | SpeakingModel>(props: ModelChoicesProps<Model>) {
  const { models, settingsItem, label, list, states, describe, renderInstalled, chosen, choose } = props
  const { t } = useI18n()
  const { status } = models
  // The order of these checks matters: "error" and "loading" are strings, and `isSupported` can be
  // read once both are ruled out. While loading, the rows are drawn already, with their controls
  // disabled.
  if (status === 'error') return <RetryRow problem={t('settings.voice.page.stt.loadFailed')} onRetry={models.look} />
  if (status !== 'loading' && !status.isSupported) {
    return <SettingsCardRow settingsItem={settingsItem} label={label} description={t('settings.voice.page.stt.unsupported')} />
  }
  // Undefined while loading, and also for a model that the server does not mention. Both disable
  // the row's control.
  const stateOf = (id: string) => (status === 'loading' ? undefined : states(status).find((state) => state.id === id))
  // Moves the choice to the model being fetched if the chosen one is neither installed nor on its
  // way. If A is chosen and installed, fetching B leaves A chosen; if A is absent, B becomes the
  // choice at once.
  const download = (id: string) => {
    // Otherwise the next dictation would fetch another one, and use that.
    const state = stateOf(chosen)
    if (!state?.installed && !state?.downloading) choose(id)
    models.download(id)
  }
  // Also stops a running download, since the close button calls it too. When the chosen model
  // goes, the first other installed one in list order takes over. Without such a one the choice
  // stays where it is.
  const remove = (id: string) => {
    // Otherwise the next dictation would fetch it again.
    const other = list.find((model) => model.id !== id && stateOf(model.id)?.installed)
    if (id === chosen && other) choose(other.id)
    models.remove(id)
  }
  return (
    <div role="radiogroup" aria-label={label} data-settings-item={settingsItem} className="divide-y divide-border">
      {list.map((model) => {
        const state = stateOf(model.id)
        // `download` and `remove` from above replace those of the hook in what the control gets,
        // so no button can skip the adjustment of the choice. Under a model that is not installed,
        // the footer shows why its download failed: the translated trouble if there is one,
        // otherwise the server's own text.
        return (
          <ChoiceRow
            key={model.id}
            name={model.name}
            description={describe(model)}
            isChosen={model.id === chosen}
            onChoose={() => choose(model.id)}
            footer={
              state?.installed
                ? renderInstalled?.(model)
                : state?.downloadError && (
                    <p role="alert" className="ps-6 text-meta text-error">
                      {(state.trouble && translateFailure(state.trouble.code, state.trouble)) ?? state.downloadError}
                    </p>
                  )
            }
          >
            <span className="flex items-center gap-2">
              <ModelControl model={model} state={state} models={{ ...models, download, remove }} />
            </span>
          </ChoiceRow>
        )
      })}
    </div>
  )
}

type ModelControlProps = {
  model: ListeningModel | SpeakingModel
  /** Not known at first. The control has its room by then, so that nothing moves under a finger. */
  state: SpeechModelState | undefined
  models: SpeechModels
}

function ModelControl({ model: { id, name, megabytes }, state, models: { busyId, download, remove } }: ModelControlProps) {
  const { t } = useI18n()
  // Only the model with a request under way is blocked; the others can still be used.
  const disabled = !state || busyId === id
  // Megabytes are counted in steps of 1024 here: 100 become 104,857,600 bytes before formatting.
  const size = formatFileSize(megabytes * 1024 ** 2)
  // Checked before `installed`, so a model that is being fetched shows its progress and a stop
  // button whatever else its state says.
  if (state?.downloading) {
    return (
      <>
        <span role="status" className="flex items-center gap-1.5 text-meta text-muted-foreground tabular-nums">
          <Spinner />
          {state.downloadProgress}%
        </span>
        <IconButton icon="close" label={t('settings.voice.page.stt.modelStop', { name })} disabled={disabled} onClick={() => remove(id)} />
      </>
    )
  }
  // Used in two places: for an installed model, and for one whose download was begun and left
  // unfinished.
  const deleteButton = (
    <IconButton
      icon="delete-bin"
      label={t('settings.voice.page.stt.modelDelete', { name })}
      disabled={disabled}
      onClick={() => remove(id)}
    />
  )
  if (state?.installed) {
    return (
      <>
        <span className="flex items-center gap-1 text-meta text-muted-foreground">
          <Icon name="check" className="text-success" />
          {t('settings.voice.page.stt.modelInstalled')} · {size}
        </span>
        {deleteButton}
      </>
    )
  }
  // Neither downloading nor installed. A download that was begun offers to continue and can be
  // deleted; otherwise the button shows the size. This is also what a row shows, disabled, while
  // its state is unknown.
  return (
    <>
      <Button
        variant="outline"
        size="sm"
        className="pointer-coarse:h-touch"
        disabled={disabled}
        aria-label={t(state?.isBegun ? 'settings.voice.page.stt.modelContinue' : 'settings.voice.page.stt.modelDownload', { name })}
        onClick={() => download(id)}
      >
        <Icon name="download" />
        {state?.isBegun ? t('settings.voice.page.stt.continue') : size}
      </Button>
      {state?.isBegun && deleteButton}
    </>
  )
}

/**
 * The top of the scale for accuracy and speed. Both the text and the width of the bar are derived
 * from it.
 */
const best = 5

/**
 * A value of 4 gives "4/5" and a bar of 80%. The bar is hidden from screen readers, which get the
 * number as text instead.
 */
function ModelMeter({ label, value }: { label: string; value: number }) {
  const { t } = useI18n()
  return (
    <span className="flex items-center gap-1.5" title={t('common.labelled', { label, value: `${value}/${best}` })}>
      {label}
      <span aria-hidden="true" className="h-1 w-12 overflow-hidden rounded-full bg-active">
        <span className="block h-full rounded-full bg-muted-foreground" style={{ width: `${(value / best) * 100}%` }} />
      </span>
      <span className="sr-only">
        {value}/{best}
      </span>
    </span>
  )
}
