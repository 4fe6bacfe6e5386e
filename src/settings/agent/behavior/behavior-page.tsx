/*
 * Lets the user edit the instructions file and the response style on one page. The outer component
 * only counts attempts, the next one reads the file and waits for the settings, and the form
 * appears once everything is known. The form's edits go through useItemEdits, whose save writes
 * the file first and the settings second. The file's last known text lives in the reading
 * component: it is what a save expects to find on the server, so each write, each conflict and
 * each return to the window has to update it through onFileChange.
 */
import { useEffect, useId, useState } from 'react'
import { ChangedElsewhere } from '../../../config/catalogues/edited-texts'
import { responseStyles } from '../../../contract/response-style'
import { useI18n } from '../../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../../lib/paths'
import { withLineEndsOf } from '../../../lib/keep-line-ends'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { updateSettings } from '../../../runtime/settings/settings-record'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { useSetting } from '../../../kit/preferences/setting-values'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { Textarea } from '../../../ui/textarea'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { PageProblem } from '../../../kit/settings/page-problem'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { SaveNotice } from '../kit/editing/save-notice'
import { useItemEdits } from '../kit/editing/use-item-edits'
import { type InstructionsFile, readBehavior, readInstructionsFile, type ResponseStyle, writeInstructionsFile } from './behavior-record'

export function BehaviorPage() {
  const [attempt, setAttempt] = useState(0)
  // A new key throws the old component away, so a retry starts with no file and no failure, and
  // the effect that reads runs again.
  return <ReadBehaviorPage key={attempt} onRetry={() => setAttempt(attempt + 1)} />
}

function ReadBehaviorPage({ onRetry }: { onRetry: () => void }) {
  const { t } = useI18n()
  const [file, setFile] = useState<InstructionsFile | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const [isStyled] = useSetting('responseStyleEnabled')
  const [preset] = useSetting('responseStylePreset')
  const [customStyle] = useSetting('responseStyleCustomInstructions')
  useEffect(() => {
    // An answer that comes after a retry or after leaving the page must not set the state any
    // more.
    let isCurrent = true
    readBehavior().then(
      (read) => isCurrent && setFile(read),
      (error: unknown) => {
        if (!isCurrent) return
        console.warn('Failed to load behavior settings:', error)
        setFailed(true)
      },
    )
    return () => {
      isCurrent = false
    }
  }, [])

  // The settings are compared with undefined because false and an empty text are proper values,
  // with which the form has to open too.
  if (file && isStyled !== undefined && preset !== undefined && customStyle !== undefined) {
    // Builds on the state of the moment and not on the file of this render, as useFileChanges goes
    // on using the function it got first. Without a file it stays null.
    const change = (next: Partial<InstructionsFile>) => setFile((before) => before && { ...before, ...next })
    return <BehaviorForm file={file} style={{ isStyled, preset, customStyle }} onFileChange={change} />
  }
  return (
    <SettingsPageFrame title={t('settings.page.behavior.title')} description={t('settings.page.behavior.description')}>
      {hasFailed && <PageProblem text={t('settings.behavior.page.loadFailed')} onRetry={onRetry} />}
    </SettingsPageFrame>
  )
}

type BehaviorFormProps = { file: InstructionsFile; style: ResponseStyle; onFileChange: (change: Partial<InstructionsFile>) => void }

function BehaviorForm({ file: { path, fileText }, style: storedStyle, onFileChange }: BehaviorFormProps) {
  const { t } = useI18n()
  const styleId = useId()
  const home = useDirectoryStore((state) => state.homeDirectory)
  // A missing file is edited as an empty text here, while fileText keeps the null that tells the
  // two apart when saving.
  const edits = useItemEdits({
    of: ['behavior'],
    name: t('settings.page.behavior.title'),
    stored: { instructions: fileText ?? '', ...storedStyle },
    lasting: ['instructions', 'customStyle'],
    async save({ instructions, ...style }) {
      // Taken before the first wait, so that it can be told afterwards whether the runtime is
      // still the one the save began with.
      const runtime = captureRuntime()
      // Undefined means that the instructions are not part of this save. An empty text is, and
      // gets written.
      if (instructions !== undefined) {
        try {
          await writeInstructionsFile(instructions, fileText)
        } catch (error) {
          // The page takes over the text that is there now, so that the next save is compared with
          // that one and doesn't fail for the same reason again. The error is still passed on,
          // since nothing was written.
          if (error instanceof ChangedElsewhere && runtime.isCurrent()) onFileChange(await readInstructionsFile())
          throw error
        }
        // This becomes the expected text of the next save. It is set before the settings are sent,
        // because they can fail while the file is already written.
        onFileChange({ fileText: withLineEndsOf(fileText, instructions) })
      }
      // Only the instructions were changed, so there is nothing to send to the settings.
      if (Object.keys(style).length === 0) return
      const { ok } = await updateSettings({
        responseStyleEnabled: style.isStyled,
        responseStylePreset: style.preset,
        responseStyleCustomInstructions: style.customStyle,
      })
      // updateSettings tells of a failure in its answer; it has to be thrown for the save to count
      // as failed.
      if (!ok) throw new Error(t('settings.behavior.page.toast.saveFailed'))
    },
  })
  useFileChanges(onFileChange)

  const { values, edit, choose, onBlurCapture } = edits
  // Only the user's own text can be edited. For a preset the field shows its fixed text, and
  // customStyle keeps its value until "custom" is chosen again.
  const isOwnStyle = values.preset === 'custom'
  return (
    <SettingsPageFrame
      title={t('settings.page.behavior.title')}
      description={t('settings.page.behavior.description')}
      showSaveStatus
      onBlurCapture={onBlurCapture}
    >
      <div>
        <SaveNotice edits={edits} />
        <SettingsCard
          title={t('settings.behavior.page.section.systemPrompt')}
          description={t('settings.behavior.page.warning.description', { path: formatPathForDisplay(path, home) })}
          settingsItem="behavior.system-prompt"
        >
          <Textarea
            aria-label={t('settings.behavior.page.section.systemPrompt')}
            placeholder={t('settings.behavior.page.field.systemPromptPlaceholder')}
            value={values.instructions}
            outerClassName="border-0"
            className="min-h-64 px-3.5 py-3 font-mono text-code leading-5"
            onChange={(event) => edit({ instructions: event.target.value })}
          />
        </SettingsCard>
        <SettingsCard title={t('settings.behavior.page.section.responseStyle')} settingsItem="behavior.response-style">
          <SettingsCardRow
            label={t('settings.behavior.page.responseStyle.enable')}
            description={t('settings.behavior.page.responseStyle.enableInfo')}
            labelId={styleId}
          >
            <ToggleSwitch aria-labelledby={styleId} checked={values.isStyled} onCheckedChange={(next) => choose({ isStyled: next })} />
          </SettingsCardRow>
          {values.isStyled && (
            <SettingsCardRow
              label={t('settings.behavior.page.responseStyle.preset')}
              footer={
                <Textarea
                  aria-label={t('settings.behavior.page.responseStyle.text')}
                  placeholder={t('settings.behavior.page.responseStyle.customPlaceholder')}
                  readOnly={!isOwnStyle}
                  value={values.preset === 'custom' ? values.customStyle : responseStyles[values.preset]}
                  className={isOwnStyle ? undefined : 'text-muted-foreground'}
                  onChange={(event) => edit({ customStyle: event.target.value })}
                />
              }
            >
              <SettingsSegmentedControl
                aria-label={t('settings.behavior.page.responseStyle.preset')}
                value={values.preset}
                options={([...Object.keys(responseStyles), 'custom'] as ResponseStyle['preset'][]).map((value) => {
                  // The key of the label is made from the preset's name, so a new entry in
                  // responseStyles needs a translation of that name as well.
                  return { value, label: t(`settings.behavior.page.responseStyle.option.${value}`) }
                })}
                onChange={(next) => choose({ preset: next })}
              />
            </SettingsCardRow>
          )}
        </SettingsCard>
      </div>
    </SettingsPageFrame>
  )
}

/** The file may be open in an editor as well: it is read again whenever the user comes back from there. */
function useFileChanges(onRead: (file: InstructionsFile) => void): void {
  useEffect(() => {
    let isCurrent = true
    const read = () => {
      // visibilitychange also comes when the page gets hidden, and then there is no reason to
      // read.
      if (document.visibilityState !== 'visible') return
      // A failed read is only logged: the page keeps the text it has, and the next return tries
      // again.
      readInstructionsFile().then(
        (file) => isCurrent && onRead(file),
        (error: unknown) => console.warn('Failed to refresh AGENTS.md:', error),
      )
    }
    // Both events are needed: a window beside the editor stays visible, so coming back to it
    // brings a focus but no visibilitychange.
    window.addEventListener('focus', read)
    document.addEventListener('visibilitychange', read)
    // Removing the listeners doesn't stop a read that is under way; the flag makes its answer go
    // nowhere.
    return () => {
      isCurrent = false
      window.removeEventListener('focus', read)
      document.removeEventListener('visibilitychange', read)
    }
    // oxlint-disable-next-line react/exhaustive-deps -- it only sets the state
  }, [])
}
