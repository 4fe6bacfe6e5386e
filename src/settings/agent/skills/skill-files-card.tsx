/*
 * Lists a skill's extra files and lets the user open, add, rename and remove them. The card knows
 * only paths: the caller stores the files, renders the open one and may refuse a change by
 * throwing. Typed names are first brought into one form, then checked against `paths`, then handed
 * to the caller. An error on adding comes back to the form at the bottom, which shows it and keeps
 * the typed text.
 */
import { type ReactNode, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { Input } from '../../../ui/input'
import { SettingsCard } from '../../../kit/settings/settings-card'
import { explainFailure } from '../../../sessions/describe-failure'
import { askForFocus, settleFocus } from '../../../shell/awaited-focus'
import { isNameTaken } from '../kit/item-names'
import { useItemDialog } from '../kit/lists/item-dialogs'

type SkillFilesCardProps = {
  /**
   * Each path is also the key of its row, so no path may occur twice. The checks for adding and
   * renaming keep to that.
   */
  paths: readonly string[]
  /** Rejects with a text for the user. */
  onAdd(path: string): unknown
  onRemove(path: string): void
  /** Rejects with a text for the user. Left out: the files keep their names. */
  onRename?(path: string, newPath: string): unknown
  /** The content of the file that is open. */
  renderFile(path: string): ReactNode
}

/** Scripts, examples and texts that the instructions speak of. One of them is open at a time. */
export function SkillFilesCard({ paths, onAdd, onRemove, onRename, renderFile }: SkillFilesCardProps) {
  const { t } = useI18n()
  // Kept as a path and not as an index, so adding or removing other files doesn't open a different
  // one. A path that is no longer listed opens nothing.
  const [openPath, setOpenPath] = useState<string | null>(null)
  const { ask, dialog } = useItemDialog()
  // `present` is the file's own name during a rename, passed along so that the name it already has
  // can be told from one that another file has.
  const findProblem = (path: string, present?: string) => {
    return isNameTaken(path, paths, present) ? t('settings.skills.page.toast.fileExists', { path }) : null
  }
  const rename = (path: string) =>
    ask({
      kind: 'rename',
      title: t('settings.skills.page.files.rename', { path }),
      name: path,
      toName: toFilePath,
      findProblem: (next) => findProblem(next, path),
      async run(next) {
        // If the caller refuses, the error leaves `run` here and the open path stays as it was.
        await onRename?.(path, next)
        // Looks at the state after the wait: the user may have opened another file meanwhile, and
        // that one stays open. Only if the renamed file is the open one does the state follow to
        // the new path; otherwise its row would close.
        setOpenPath((open) => (open === path ? next : open))
      },
    })
  return (
    <SettingsCard
      title={t('settings.skills.page.section.files')}
      description={t('settings.skills.page.section.files.hint')}
      settingsItem="skills.files"
    >
      {paths.map((path) => {
        const isOpen = path === openPath
        return (
          <div key={path}>
            <div className="flex items-center gap-1 pe-2">
              <button
                type="button"
                aria-expanded={isOpen}
                className="flex min-h-10 min-w-0 grow items-center gap-2 px-3.5 text-start text-ui hover:bg-hover active:bg-active pointer-coarse:min-h-touch"
                onClick={() => setOpenPath(isOpen ? null : path)}
              >
                <Icon name="file" className="size-4 text-muted-foreground" />
                <bdi className="truncate font-mono text-code">{path}</bdi>
                <Icon name={isOpen ? 'arrow-up-s' : 'arrow-down-s'} className="ms-auto text-muted-foreground" />
              </button>
              {onRename && <IconButton icon="edit" label={t('settings.skills.page.files.rename', { path })} onClick={() => rename(path)} />}
              <IconButton icon="delete-bin" label={t('settings.skills.page.files.remove', { path })} onClick={() => onRemove(path)} />
            </div>
            {isOpen && <div className="border-t border-border">{renderFile(path)}</div>}
          </div>
        )
      })}
      <NewFile
        onAdd={async (path) => {
          const problem = findProblem(path)
          if (problem) throw new Error(problem)
          // Whoever has named a file writes it, and no name for the next one, nor into the one that is open.
          setOpenPath(null)
          // Asked for before the file exists, because its editor mounts only after `setOpenPath`
          // below and then answers.
          askForFocus('skill-file')
          try {
            await onAdd(path)
          } catch (error) {
            // No editor will open for this file, so the request is settled here and not left for
            // another one. The error goes on to the form.
            settleFocus('skill-file')
            throw error
          }
          setOpenPath(path)
        }}
      />
      {dialog}
    </SettingsCard>
  )
}

/**
 * Makes a relative path with forward slashes. The backslashes must go before the prefix is cut: "
 * .\scripts\run.sh " is trimmed, becomes "./scripts/run.sh" and ends as "scripts/run.sh".
 */
const toFilePath = (typed: string) =>
  typed
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\.?\//, '')

function NewFile({ onAdd }: { onAdd(path: string): Promise<unknown> }) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const [problem, setProblem] = useState<string | null>(null)
  // Can be empty though something is typed: "./" leaves nothing, and the button stays disabled.
  const path = toFilePath(text)
  const add = async () => {
    try {
      await onAdd(path)
      // Reached only if the file was added. After an error the text stays, so that the user can
      // correct it.
      setText('')
    } catch (error) {
      setProblem(explainFailure(error))
    }
  }
  return (
    <form
      className="flex flex-wrap items-center gap-2 px-3.5 py-2.5"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        if (path) void add()
      }}
    >
      <Input
        value={text}
        aria-label={t('settings.skills.page.files.newName')}
        aria-invalid={problem !== null}
        placeholder={t('settings.skills.page.files.newNamePlaceholder')}
        className="min-w-40 flex-1 font-mono text-code"
        onChange={(event) => {
          setText(event.target.value)
          setProblem(null)
        }}
      />
      <Button type="submit" variant="outline" disabled={!path}>
        {t('settings.skills.page.files.add')}
      </Button>
      {problem && (
        <p role="alert" className="basis-full text-meta text-error">
          {problem}
        </p>
      )}
    </form>
  )
}
