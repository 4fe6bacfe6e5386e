/*
 * Draws the bar of a composer whose draft is held in the parallel store, and nothing for other
 * composers. The text of the active prompt lives in the composer, the texts of the others in the
 * draft. Whatever changes the active prompt therefore first saves the composer's text into the
 * draft, then writes both the new draft and the text to show. Changes to models and settings touch
 * the draft alone.
 */
import { useEffect, useState } from 'react'
import type { Composer } from '../../chat/composer/composer-types'
import { changeComposerText, getComposerText } from '../../chat/composer/content/composer-texts'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { refreshGitState } from '../../git/state/read-branch'
import { useGitStore } from '../../git/state/git-store'
import { useI18n } from '../../i18n/i18n-provider'
import { runGroupLetter } from '../../sessions/attempts/membership'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { FusionIcon } from '../fusion/fusion-icon'
import { ModelChips } from './model-chips'
import { addVariant, countAttempts, fitToProject, type ParallelDraft, removeVariant, switchVariant } from './parallel-draft'
import { ParallelSettings } from './parallel-settings'
import { leaveParallelDraft, setParallelDraft, useParallelDraft } from './parallel-store'

/** Who works on what is written below, and where. */
export function ParallelBar({ composer: { target } }: { composer: Composer }) {
  const { t } = useI18n()
  const { identity, directory } = target
  const held = useParallelDraft(identity)
  const projectId = useSessionUiStore((state) => state.newSessionDraft.selectedProjectId)
  // Only a plain false counts. While the state of the directory is unknown, worktrees stay on
  // offer.
  const isNoRepository = useGitStore(({ directories }) => directories.get(directory)?.isGitRepo === false)
  // A space comes first: inside one, `inSpace` is the reason even if the folder is no repository
  // either.
  const whyShared = spaceIdOfDirectory(directory) !== null ? 'inSpace' : isNoRepository ? 'noRepository' : null
  const [isOpen, setOpen] = useState(false)
  // The answer reaches the bar through the git store read above. If it fails, the bar goes on with
  // what the store has.
  useEffect(() => {
    refreshGitState(directory).catch(() => {})
  }, [directory])
  // This has to stay below all hooks, as their order must be the same whether a draft is held or
  // not.
  if (!held) return null
  // Fitted for display only. With another project selected, the branch and commands show as
  // cleared at once, but the store keeps the old draft until a change writes the fitted one back.
  const draft = fitToProject(held, projectId)

  const change = (next: ParallelDraft) => setParallelDraft(identity, next)
  // Both writes belong together. With the draft alone, the composer would still hold the text of
  // the prompt before, and the next switch would save it into the wrong prompt.
  const show = (next: { draft: ParallelDraft; text: string }) => {
    change(next.draft)
    changeComposerText(identity, { text: next.text })
  }
  // Read when a button is pressed, not while drawing: the bar does not follow the text, so a value
  // taken earlier could be out of date.
  const readText = () => getComposerText(identity).text
  const { variants, active, judge } = draft
  // The wish in the draft stays as it is when worktrees are impossible; it counts again in a
  // folder that allows them.
  const isIsolated = draft.isolate && !whyShared
  // Isolated with `release` as base and a judge gives two parts, the branch and the judge's name.
  // Without isolation a chosen branch is not mentioned.
  const summary = [
    isIsolated && draft.baseBranch
      ? t('chat.parallel.isolation.worktreesFrom', { branch: draft.baseBranch })
      : t(isIsolated ? 'chat.parallel.isolation.worktrees' : 'chat.parallel.isolation.shared'),
    ...(judge ? [t('chat.parallel.fuse.judge', { model: judge.displayName ?? judge.modelID })] : []),
  ].join(' · ')

  // Tabs appear from the second prompt on. A tab counts its own prompt only: two models with 2 and
  // 1 attempts give 3, whatever the other prompts hold. Pressing the tab that already shows does
  // nothing.
  return (
    <div role="group" aria-label={t('chat.parallel.bar')} className="flex shrink-0 flex-col gap-1.5 border-b px-3 py-2">
      {variants.length > 1 && (
        <div role="group" aria-label={t('chat.parallel.variant.tabsAria')} className="flex flex-wrap items-center gap-1">
          {variants.map((variant, position) => (
            <VariantTab
              key={position}
              letter={runGroupLetter(`g${position + 1}`)}
              count={countAttempts({ ...draft, variants: [variant] })}
              isShown={position === active}
              onShow={() => position !== active && show(switchVariant(draft, readText(), position))}
              onRemove={() => show(removeVariant(draft, readText(), position))}
            />
          ))}
          <IconButton icon="add" label={t('chat.parallel.settings.addVariant')} onClick={() => show(addVariant(draft, readText()))} />
        </div>
      )}
      <div className="flex flex-wrap items-center gap-1.5">
        <ModelChips draft={draft} directory={directory} onChange={change} />
        {/* It says where the attempts work. Where that would not fit beside the models, it has a row of its own. */}
        <span className="ms-auto flex min-w-0 flex-auto items-center justify-end gap-0.5">
          <Button
            variant="ghost"
            size="sm"
            className="min-w-0 shrink font-normal"
            aria-label={t('chat.parallel.settings.openAria', { summary })}
            onClick={() => setOpen(true)}
          >
            {judge ? <FusionIcon /> : <Icon name="equalizer-2" />}
            <span className="truncate">{summary}</span>
          </Button>
          <IconButton icon="close" label={t('chat.parallel.exit')} onClick={() => leaveParallelDraft(identity)} />
        </span>
      </div>
      <ParallelSettings
        open={isOpen}
        onOpenChange={setOpen}
        draft={draft}
        directory={directory}
        whyShared={whyShared}
        onChange={change}
        onAddVariant={() => {
          setOpen(false)
          // The new prompt is a copy of the active one, with its text and models, and becomes the
          // active one.
          show(addVariant(draft, readText()))
        }}
      />
    </div>
  )
}

/**
 * `count` is the number of attempts, not of models.
 */
type VariantTabProps = { letter: string; count: number; isShown: boolean; onShow(): void; onRemove(): void }

function VariantTab({ letter, count, isShown, onShow, onRemove }: VariantTabProps) {
  const { t } = useI18n()
  // The label of the button replaces its content for screen readers, which would otherwise get a
  // bare letter and number.
  return (
    <span className={mergeClassNames('flex items-center rounded-md', isShown && 'bg-selection')}>
      <Button
        variant="ghost"
        size="sm"
        aria-pressed={isShown}
        aria-label={`${t('chat.parallel.variant.name', { variant: letter })}, ${t('chat.parallel.variant.runs', { count })}`}
        className={mergeClassNames('px-2', isShown && 'text-foreground')}
        onClick={onShow}
      >
        {letter}
        <span className="font-normal text-muted-foreground">{count}</span>
      </Button>
      <IconButton icon="close" label={t('chat.parallel.variant.removeAria', { variant: letter })} className="size-6" onClick={onRemove} />
    </span>
  )
}
