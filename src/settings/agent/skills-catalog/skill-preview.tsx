/*
 * Fetches what the files of the chosen skills hold and shows them as a list in which each file
 * folds open. The hook turns the repository and the skill folders into one request for the store,
 * sends it again when it changes or on `reload`, and keeps either the skills or an error text. The
 * panel gets the hook's result as a prop, so the caller holds that state. With neither skills nor
 * a problem there, the panel shows a spinner.
 */
import { useCallback, useEffect, useState } from 'react'
import { useSkillsCatalogStore } from '../../../config/catalogues/skills-catalog-store'
import type { SkillPreview, SkillScan } from '../../../contract/config'
import { formatFileSize } from '../../../i18n/file-size'
import { useI18n } from '../../../i18n/i18n-provider'
import { revealHiddenCharacters } from '../../../lib/hidden-characters'
import { StatusBadge } from '../../../ui/badges'
import { Icon } from '../../../ui/icons/icon'
import { FailureLine } from '../../../ui/load-failure'
import { Spinner } from '../../../ui/spinner'

type PreviewState = {
  /** Null: not there yet, or there is a problem. */
  skills: readonly SkillPreview[] | null
  /**
   * Never set together with `skills`. Both null means that an answer is awaited.
   */
  problem: string | null
  reload(): void
}

/** Reads the files as they are now in the repository. */
export function useSkillPreview(repository: SkillScan, skills: readonly Pick<SkillPreview, 'skillDir'>[]): PreviewState {
  const [answer, setAnswer] = useState<Pick<PreviewState, 'skills' | 'problem'>>({ skills: null, problem: null })
  const [attempt, setAttempt] = useState(0)
  // A string, because effects compare dependencies by identity: a caller may pass a new but equal
  // array on each render without causing another fetch. Of each skill only `skillDir` goes in, so
  // other changes to it don't count.
  const request = JSON.stringify({ ...repository, selections: skills.map(({ skillDir }) => ({ skillDir })) })
  useEffect(() => {
    // Each run of the effect has its own flag. The cleanup clears it, so a slow answer to an
    // earlier request can't overwrite that of a later one, nor arrive after unmounting.
    let isCurrent = true
    void useSkillsCatalogStore
      .getState()
      .previewSkills(JSON.parse(request))
      .then((next) => {
        if (isCurrent) setAnswer(next.ok ? { skills: next.skills, problem: null } : { skills: null, problem: next.error.message })
      })
    return () => {
      isCurrent = false
    }
  }, [request, attempt])
  const reload = useCallback(() => {
    // Clearing first brings back the spinner in place of the old problem. The request itself is
    // unchanged, so only the new `attempt` makes the effect run again.
    setAnswer({ skills: null, problem: null })
    setAttempt((count) => count + 1)
  }, [])
  return { ...answer, reload }
}

/** Every file that an installation would write. */
export function SkillPreviewPanel({ preview: { skills, problem, reload } }: { preview: PreviewState }) {
  const { t } = useI18n()
  return (
    <div className="max-h-[38vh] min-h-24 overflow-y-auto rounded-lg border border-border bg-background">
      {skills && <SkillFiles skills={skills} />}
      {problem && (
        <FailureLine className="p-3" onTryAgain={reload}>
          {problem}
        </FailureLine>
      )}
      {!skills && !problem && (
        <p role="status" className="flex items-center gap-2 p-3 text-ui text-muted-foreground">
          <Spinner />
          {t('settings.skills.catalog.installSkill.preview.loading')}
        </p>
      )}
    </div>
  )
}

function SkillFiles({ skills }: { skills: readonly SkillPreview[] }) {
  // A lone skill gets no heading and its first file starts open. With two or more, each has its
  // heading and every file starts closed.
  const isSingle = skills.length === 1
  return skills.map(({ skillDir, skillName, files }) => (
    <section key={skillDir} aria-label={skillName}>
      {!isSingle && (
        <h3 className="px-3 pt-2.5 pb-1 text-ui font-medium">
          <bdi>{skillName}</bdi>
        </h3>
      )}
      <ul>
        {files.map((file, index) => (
          <PreviewFile key={file.path} file={file} startsOpen={isSingle && index === 0} />
        ))}
      </ul>
    </section>
  ))
}

type PreviewFileProps = { file: SkillPreview['files'][number]; startsOpen: boolean }

function PreviewFile({ file: { path, size, isExecutable, text }, startsOpen }: PreviewFileProps) {
  const { t } = useI18n()
  // `startsOpen` counts only when the row mounts; from then on the button decides.
  const [isOpen, setOpen] = useState(startsOpen)
  return (
    <li>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex min-h-7 w-full items-center gap-1.5 px-3 text-start text-meta hover:bg-hover active:bg-active pointer-coarse:min-h-touch"
        onClick={() => setOpen(!isOpen)}
      >
        <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="text-muted-foreground rtl:-scale-x-100" />
        <span dir="ltr" className="min-w-0 truncate font-mono">
          {revealHiddenCharacters(path)}
        </span>
        {isExecutable && <StatusBadge tone="warning">{t('settings.skills.catalog.installSkill.preview.runnable')}</StatusBadge>}
        <span className="ms-auto shrink-0 ps-2 text-faint-foreground tabular-nums">{formatFileSize(size)}</span>
      </button>
      {isOpen &&
        (text === undefined ? (
          <p className="px-3 pt-1 pb-2.5 text-meta text-muted-foreground">{t('settings.skills.catalog.installSkill.preview.noText')}</p>
        ) : (
          <pre dir="ltr" className="px-3 pt-1 pb-3 font-mono text-meta break-words whitespace-pre-wrap">
            {revealHiddenCharacters(text)}
          </pre>
        ))}
    </li>
  )
}
