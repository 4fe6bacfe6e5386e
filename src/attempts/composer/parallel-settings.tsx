/*
 * Shows the settings of a parallel draft in a dialog: where attempts work, from which branch, with
 * which commands, and who merges the results. The form keeps no draft of its own. A change goes
 * straight to `onChange` as a whole new draft, so closing the dialog neither saves nor discards
 * anything. Branches and setup commands are fetched by two hooks and serve as defaults: the draft
 * stores a branch or commands only where they differ from these.
 */
import { useEffect, useId, useState } from 'react'
import { useConfigStore } from '../../config/config-store'
import { findProviderModel, modelThinkingVariants } from '../../config/models/provider-records'
import { BranchSelect } from '../../git/branches/branch-select'
import { getGitBranches } from '../../git/api/branches-api'
import { findProjectForPath } from '../../git/worktrees/draft-worktree'
import { useI18n } from '../../i18n/i18n-provider'
import { ModelSelector } from '../../kit/pickers/models/model-selector'
import { VariantChipSelector } from '../../kit/pickers/variant-chip-selector'
import { readAllowedSetupCommands } from '../../sessions/projects/project-setup'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { Textarea } from '../../ui/textarea'
import { ToggleSwitch } from '../../ui/toggle-switch'
import type { JudgeChoice, ParallelDraft } from './parallel-draft'

type ParallelSettingsProps = {
  open: boolean
  onOpenChange(open: boolean): void
  draft: ParallelDraft
  directory: string
  /** Null: there can be worktrees. */
  whyShared: 'inSpace' | 'noRepository' | null
  /**
   * Gets the complete draft, not just the changed fields.
   */
  onChange(draft: ParallelDraft): void
  /**
   * Closing the dialog is left to the caller.
   */
  onAddVariant(): void
}

export function ParallelSettings(props: ParallelSettingsProps) {
  const { t } = useI18n()
  const { open, onOpenChange } = props
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-lg">
        <DialogHeader>
          <DialogTitle>{t('chat.parallel.settings.title')}</DialogTitle>
          <DialogDescription>{t('chat.parallel.settings.description')}</DialogDescription>
        </DialogHeader>
        <SettingsForm {...props} />
      </DialogContent>
    </Dialog>
  )
}

function SettingsForm({ onOpenChange, draft, directory, whyShared, onChange, onAddVariant }: ParallelSettingsProps) {
  const { t } = useI18n()
  const id = useId()
  const { isolate, baseBranch, setupCommands, judge, variants, active } = draft
  const isIsolated = isolate && !whyShared
  // Null when attempts share a folder: the hook must still be called, but then fetches no
  // branches.
  const branches = useBranches(isIsolated ? directory : null)
  const projectCommands = useProjectCommands(isIsolated ? directory : null)
  // Builds on the draft that was drawn last. Fields that change together must go in one call,
  // because a second call in the same event would start from the old draft and undo the first.
  const change = (fields: Partial<ParallelDraft>) => onChange({ ...draft, ...fields })
  // Undefined when the active prompt has no models. The judge can then not be switched on, though
  // one already chosen can still be switched off.
  const [firstModel] = variants[active]!.models
  // `whyShared` is also the end of the text key, so a new reason needs a text of the same name.
  const where = t(
    whyShared
      ? `chat.parallel.settings.${whyShared}`
      : isIsolated
        ? 'chat.parallel.settings.whereWorktreesHint'
        : 'chat.parallel.settings.whereSharedHint',
  )

  // Choosing the current branch stores '', and text equal to the project's commands stores null,
  // so both go on following their defaults. With `npm ci` as the project's command, typing `make`
  // below it stores two lines; deleting that line and its break gives null again. Blank lines are
  // kept, since dropping them would swallow each line break as it is typed.
  return (
    <div className="flex min-w-0 flex-col gap-5">
      <section className="flex flex-col gap-2">
        <h3 className="font-medium">{t('chat.parallel.settings.whereTitle')}</h3>
        <SettingsSegmentedControl
          aria-label={t('chat.parallel.settings.whereTitle')}
          value={isIsolated ? 'worktrees' : 'shared'}
          options={[
            { value: 'worktrees', label: t('chat.parallel.settings.whereWorktrees'), disabled: whyShared !== null },
            { value: 'shared', label: t('chat.parallel.settings.whereShared') },
          ]}
          onChange={(value) => change({ isolate: value === 'worktrees' })}
        />
        <p className="text-meta text-muted-foreground">{where}</p>
        {isIsolated && (
          <>
            <div className="flex items-center justify-between gap-4">
              <label htmlFor={`${id}-branch`} className="shrink-0 text-muted-foreground">
                {t('chat.parallel.settings.baseBranchTitle')}
              </label>
              <div className="w-60 min-w-0">
                <BranchSelect
                  id={`${id}-branch`}
                  directory={directory}
                  branches={branches.all}
                  value={baseBranch || branches.current}
                  onChange={(branch) => change({ baseBranch: branch === branches.current ? '' : branch })}
                  label={t('chat.parallel.settings.baseBranchTitle')}
                />
              </div>
            </div>
            <label className="flex flex-col gap-1.5">
              <span className="text-muted-foreground">{t('chat.parallel.settings.setupTitle')}</span>
              <Textarea
                dir="ltr"
                rows={2}
                className="font-mono text-code"
                value={(setupCommands ?? projectCommands).join('\n')}
                placeholder="npm install"
                onChange={({ target: { value } }) =>
                  change({ setupCommands: value === projectCommands.join('\n') ? null : value.split('\n') })
                }
              />
              <span className="text-meta text-muted-foreground">{t('chat.parallel.settings.setupHint')}</span>
            </label>
          </>
        )}
      </section>
      <section className="flex flex-col gap-2">
        <label className="flex items-center justify-between gap-4">
          <span className="font-medium">{t('chat.parallel.settings.fusionTitle')}</span>
          <ToggleSwitch
            checked={judge !== null}
            disabled={!judge && !firstModel}
            onCheckedChange={(on) => change({ judge: on && firstModel ? withoutCount(firstModel) : null })}
          />
        </label>
        <p className="text-meta text-muted-foreground">{t('chat.parallel.settings.fusionHint')}</p>
        {judge && <JudgeRow judge={judge} directory={directory} onChange={(next) => change({ judge: next })} />}
      </section>
      <section className="flex items-center justify-between gap-4">
        <p className="text-meta text-muted-foreground">{t('chat.parallel.settings.variantsHint')}</p>
        <Button variant="outline" size="sm" onClick={onAddVariant}>
          {t('chat.parallel.settings.addVariant')}
        </Button>
      </section>
      <DialogFooter>
        <Button size="sm" onClick={() => onOpenChange(false)}>
          {t('chat.parallel.settings.done')}
        </Button>
      </DialogFooter>
    </div>
  )
}

/**
 * A model of the draft also fits the type of a judge, so the compiler would let its `count`
 * through. Copying the four fields by name keeps it out.
 */
const withoutCount = ({ providerID, modelID, displayName, variant }: JudgeChoice): JudgeChoice => ({
  providerID,
  modelID,
  displayName,
  variant,
})

/**
 * The directory may be null here, unlike in the dialog.
 */
type JudgeRowProps = { judge: JudgeChoice; directory: string | null; onChange(judge: JudgeChoice): void }

/** Who makes one result of several. */
export function JudgeRow({ judge, directory, onChange }: JudgeRowProps) {
  const { t } = useI18n()
  const providers = useConfigStore((state) => state.providers)
  const label = t('chat.parallel.settings.judgeTitle')
  // The choice of thinking variants depends on the judge's model and disappears when that has
  // none.
  const variants = modelThinkingVariants(findProviderModel(providers, judge.providerID, judge.modelID))
  return (
    <div className="flex min-w-0 flex-wrap items-center gap-2">
      <span className="text-muted-foreground">{label}</span>
      <ModelSelector
        aria-label={label}
        providerId={judge.providerID}
        modelId={judge.modelID}
        directory={directory}
        onChange={(providerID, modelID) => {
          // The thinking variant is left out on purpose of the new choice: it was picked from the
          // list of the model before, and the new one may not have it.
          onChange({ providerID, modelID, displayName: findProviderModel(providers, providerID, modelID)?.name })
        }}
      />
      {variants.length > 0 && (
        <VariantChipSelector
          aria-label={t('chat.modelControls.thinking')}
          value={judge.variant ?? ''}
          options={variants}
          onChange={(variant) => onChange({ ...judge, variant: variant || undefined })}
        />
      )}
    </div>
  )
}

/** What runs in each new worktree of the project, as far as the user has allowed it. */
function useProjectCommands(directory: string | null): readonly string[] {
  // Empty until the first answer, so the form shows an empty field for that long unless the draft
  // has commands of its own.
  const [commands, setCommands] = useState<readonly string[]>([])
  useEffect(() => {
    const project = findProjectForPath(directory)
    if (!project) return undefined
    let isGone = false
    // If reading fails, the commands found last stay, or none.
    readAllowedSetupCommands(project).then(
      (found) => isGone || setCommands(found),
      () => {},
    )
    // `void` makes the cleanup return nothing, where the bare assignment would return true.
    return () => void (isGone = true)
  }, [directory])
  return commands
}

function useBranches(directory: string | null): { all: readonly string[]; current: string } {
  // Until an answer comes, the current branch is '' and the form has only the draft's own branch
  // to show.
  const [found, setFound] = useState<{ all: readonly string[]; current: string }>({ all: [], current: '' })
  useEffect(() => {
    // What was found last is kept. Switching to a shared folder and back shows those branches
    // until the new answer is in.
    if (!directory) return undefined
    // Each run of the effect has its own flag. If the folder changes while a request is under way,
    // the late answer finds its flag set and cannot replace the branches of the new folder.
    let isGone = false
    getGitBranches(directory).then(
      ({ all, current }) => isGone || setFound({ all, current }),
      () => {},
    )
    return () => void (isGone = true)
  }, [directory])
  return found
}
