/*
 * Reads the details of one skill and shows them, as an editable form if the skill can be renamed
 * and as plain text otherwise. The skill and each supporting file are read through `useReading`,
 * whose `reload` is handed down to the forms. These call it after writing, so that the values they
 * treat as stored are read anew. Unsaved changes are kept by `useItemEdits` under a key, one for
 * the skill's own fields and one for each supporting file.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import type { SkillRecord } from '../../../config/catalogues/skill-records'
import { useSkillsStore } from '../../../config/catalogues/skills-store'
import type { SkillDetailAnswer } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { TryAgainButton } from '../../../ui/load-failure'
import { Placeholder } from '../../../ui/placeholder'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCard } from '../../../kit/settings/settings-card'
import { explainFailure } from '../../../sessions/describe-failure'
import { SaveNotice } from '../kit/editing/save-notice'
import { useItemEdits } from '../kit/editing/use-item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { EmptyPage } from '../kit/empty-page'
import { ItemPath } from '../kit/item-path'
import { useItemDialog } from '../kit/lists/item-dialogs'
import { ScopeMark } from '../kit/scope-mark'
import { FileText } from './file-text'
import { SkillFields, type SkillValues } from './skill-fields'
import { SkillFilesCard } from './skill-files-card'

type StoredSkillProps = { skill: SkillRecord; directory: string | null }

/** By which its unsaved changes are known. */
export const skillEditsOf = (directory: string | null, name: string) => ['skill', directory, name]

/** Reads something again whenever the user comes back to the window: files are mostly changed in an editor meanwhile. */
function useReading<Result>(read: () => Promise<Result>) {
  // Null stands for "nothing read yet". An empty string is a proper result, so callers that read
  // text have to compare with null.
  const [result, setResult] = useState<Result | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  // Its identity follows `read`, so callers must memoise that. A new function on each render would
  // run the effect below again, and each answer would then cause another render and another read.
  const reload = useCallback(() => {
    const take = (next: Result) => {
      setResult(next)
      setProblem(null)
    }
    // A failed read becomes `problem` instead of a rejection, so callers can await this without
    // catching. It leaves the earlier result in place, and the next success clears the problem.
    return read().then(take, (error: unknown) => setProblem(explainFailure(error)))
  }, [read])
  // Reads at once and then on each focus of the window. The cleanup removes the very function that
  // was added, so a changed `reload` doesn't leave the old listener behind.
  useEffect(() => {
    void reload()
    window.addEventListener('focus', reload)
    return () => window.removeEventListener('focus', reload)
  }, [reload])
  return { result, problem, reload }
}

export function StoredSkill({ skill, directory }: StoredSkillProps) {
  const { t } = useI18n()
  // Another record means that the skill has changed.
  const read = useCallback(() => useSkillsStore.getState().getSkillDetail(skill.name, directory), [skill, directory])
  const { result: detail, problem, reload } = useReading(read)
  // The result is looked at before the problem: once something has been read, a later failure
  // doesn't replace the form with the error page. If the first read fails, that page stays during
  // a retry, because the problem is cleared only by a success.
  if (detail && skill.renamable) return <SkillForm skill={skill} directory={directory} detail={detail} reload={reload} />
  if (detail) return <ForeignSkill detail={detail} />
  if (!problem) return <Placeholder isBusy />
  return (
    <EmptyPage icon="error-warning" title={t('settings.skills.page.loadFailed', { name: skill.name })} description={problem}>
      <TryAgainButton onClick={reload} />
    </EmptyPage>
  )
}

type SkillFormProps = StoredSkillProps & { detail: SkillDetailAnswer; reload(): Promise<void> }

function SkillForm({ skill: { name, scope, path }, directory, detail, reload }: SkillFormProps) {
  const { t } = useI18n()
  const { ask, dialog } = useItemDialog()
  // Absent fields get empty values, so that the form doesn't have to deal with undefined.
  const { description = '', instructions = '', disableModelInvocation = false, supportingFiles } = detail.sources.md
  // Depends on the three plain values, not on `detail`. A read that brings the same texts in a new
  // object therefore leaves `stored` as it is.
  const stored = useMemo(() => ({ description, instructions, disableModelInvocation }), [description, instructions, disableModelInvocation])
  const edits = useItemEdits<SkillValues>({
    of: skillEditsOf(directory, name),
    name,
    stored,
    lasting: ['description', 'instructions'],
    async save(changes) {
      // Applies only when the description is among the changes: undefined passes, while "" and "
      // " are refused. It stands before the `try`, so a refusal neither writes nor reads again.
      if (changes.description?.trim() === '') throw new Error(t('settings.skills.page.toast.descriptionRequired'))
      try {
        tellWriteResult(await useSkillsStore.getState().updateSkill(name, changes, directory), t)
      } finally {
        // Also runs when the update has failed, so the form compares with what is really stored.
        // The error still reaches the caller.
        await reload()
      }
    },
  })
  const { writeSupportingFile, deleteSupportingFile } = useSkillsStore.getState()
  const add = async (file: string) => {
    // The new file starts with empty text. If the write throws, the reload is skipped and the
    // error goes on to the card that called this.
    tellWriteResult(await writeSupportingFile(name, file, '', directory, { isNew: true }), t)
    await reload()
  }
  // The dialog names the full path of the file, made by replacing the last part of the skill's own
  // path: "/a/review/SKILL.md" and "docs/x.md" give "/a/review/docs/x.md".
  const remove = (file: string) =>
    ask({
      kind: 'remove',
      title: t('settings.skills.page.files.removeQuestion', { path: file }),
      description: t('settings.item.file'),
      path: path.replace(/[^\\/]*$/, file),
      action: t('settings.common.actions.delete'),
      async run() {
        tellWriteResult(await deleteSupportingFile(name, file, directory), t)
        await reload()
      },
    })
  return (
    <SettingsPageFrame
      title={name}
      titleAccessory={<ScopeMark scope={scope} />}
      description={<ItemPath path={path} />}
      onBlurCapture={edits.onBlurCapture}
    >
      <SaveNotice edits={edits} />
      <SkillFields values={edits.values} edit={edits.edit} choose={edits.choose} />
      <SkillFilesCard
        paths={supportingFiles.map((file) => file.path)}
        onAdd={add}
        onRemove={remove}
        renderFile={(file) => <StoredFile key={file} skill={name} path={file} directory={directory} />}
      />
      {dialog}
    </SettingsPageFrame>
  )
}

type StoredFileProps = { skill: string; path: string; directory: string | null }

function StoredFile({ skill, path, directory }: StoredFileProps) {
  const read = useCallback(() => useSkillsStore.getState().readSupportingFile(skill, path, directory), [skill, path, directory])
  const { result: content, problem, reload } = useReading(read)
  // Compared with null because the content of an empty file is "", which would otherwise look as
  // if it were still loading.
  if (content !== null) return <StoredFileText skill={skill} path={path} directory={directory} content={content} reload={reload} />
  if (problem)
    return (
      <p role="alert" className="px-3.5 py-3 text-ui text-error">
        {problem}
      </p>
    )
  return <Placeholder isBusy className="h-auto" />
}

function StoredFileText({ skill, path, directory, content, reload }: StoredFileProps & { content: string; reload(): Promise<void> }) {
  const { t } = useI18n()
  // Reading the same text again keeps this object, so a mere return to the window doesn't hand new
  // stored values to the edits.
  const stored = useMemo(() => ({ content }), [content])
  const edits = useItemEdits({
    of: ['skill file', directory, skill, path],
    name: path,
    stored,
    lasting: ['content'],
    async save(changes) {
      try {
        // Only undefined means that there is nothing to write; an emptied file arrives as "" and
        // is written. The `finally` block runs after this return too.
        if (changes.content === undefined) return
        tellWriteResult(await useSkillsStore.getState().writeSupportingFile(skill, path, changes.content, directory), t)
      } finally {
        await reload()
      }
    },
  })
  return (
    <div onBlurCapture={edits.onBlurCapture}>
      {edits.failure && (
        <div className="px-3.5 pt-3">
          <SaveNotice edits={edits} />
        </div>
      )}
      <FileText path={path} value={edits.values.content} onChange={(next) => edits.edit({ content: next })} />
    </div>
  )
}

/**
 * Takes no part in editing: it has no edits key and no save. The instructions are shown as their
 * source text, with line breaks kept and long lines wrapped.
 */
function ForeignSkill({
  detail: {
    name,
    sources: { md },
  },
}: {
  detail: SkillDetailAnswer
}) {
  const { t } = useI18n()
  return (
    <SettingsPageFrame title={name} description={md.description}>
      <SettingsCard title={t('settings.skills.page.section.instructions')} description={t('settings.skills.page.foreign')}>
        <pre dir="auto" className="px-3.5 py-2.5 text-ui whitespace-pre-wrap">
          {md.instructions}
        </pre>
      </SettingsCard>
    </SettingsPageFrame>
  )
}
