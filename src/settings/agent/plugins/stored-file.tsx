/*
 * Shows one plugin file with its path and status, and an editor for its text when it has been
 * read. The page owns the text: it reads it through the plugins store at the start and whenever
 * the window gets the focus, and passes it to the editor as the stored state. The editor keeps the
 * user's changes apart from it and hands the new text back after a save, so both agree without
 * another read.
 */
import { useCallback, useEffect, useState } from 'react'
import { type PluginFile, usePluginsStore } from '../../../config/catalogues/plugins-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../../lib/paths'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { PageProblem } from '../../../kit/settings/page-problem'
import { ChangesForm } from '../kit/editing/changes-form'
import { useItemEdits } from '../kit/editing/use-item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { pluginEditsOf } from './plugin-drafts'
import { ProgramField } from './plugin-fields'
import { StatusCard } from './status-card'

type StoredFileProps = { file: PluginFile; directory: string | null }

/**
 * `content` has three states: undefined before the first answer, and for good when the file isn't
 * editable; null after a failed read; otherwise the text. Undefined shows neither the problem nor
 * the editor, and an empty string does show the editor.
 */
export function StoredFile({ file, directory }: StoredFileProps) {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  /** Null: it can't be read. An empty editor would be saved over it. */
  const [content, setContent] = useState<string | null>()
  const isEditable = file.kind === 'file'
  // Made anew for another file, which lets the effect below read that one. An answer without
  // content becomes null, also on a later read, and then the editor gives way to the problem with
  // its retry.
  const read = useCallback(() => {
    if (isEditable)
      void usePluginsStore
        .getState()
        .readFile(file.id)
        .then((answer) => setContent(answer?.content ?? null))
  }, [file, isEditable])
  useEffect(() => {
    read()
    // The file may be open in an editor as well.
    window.addEventListener('focus', read)
    // Takes off the very function that was added, so a changed `read` leaves no listener behind
    // for the former file.
    return () => window.removeEventListener('focus', read)
  }, [read])
  return (
    <SettingsPageFrame
      title={file.fileName}
      description={
        <bdi dir="ltr" className="truncate text-ui text-muted-foreground">
          {formatPathForDisplay(file.absolutePath, home)}
        </bdi>
      }
    >
      {content === null && <PageProblem text={t('settings.plugins.page.file.failed')} onRetry={read} />}
      <StatusCard item={file} />
      {typeof content === 'string' && <FileEditor file={file} directory={directory} content={content} onSaved={setContent} />}
    </SettingsPageFrame>
  )
}

function FileEditor({
  file: { id, fileName },
  directory,
  content,
  onSaved,
}: StoredFileProps & { content: string; onSaved: (content: string) => void }) {
  const { t } = useI18n()
  const edits = useItemEdits({
    of: pluginEditsOf(directory, id),
    name: fileName,
    stored: { content },
    savesItself: false,
    // When the changes hold no content, the stored text is written again.
    async save({ content: next = content }) {
      const result = await usePluginsStore.getState().updateFile(id, { content: next })
      if (!result.ok) throw new Error(result.message ?? t('settings.plugins.toast.saveFailed'))
      // Comes after the check, so a refused text never becomes the stored one.
      onSaved(next)
      tellWriteResult(result, t)
    },
  })
  return (
    <ChangesForm edits={edits} className="pt-7">
      <ProgramField value={edits.values.content} onChange={(next) => edits.edit({ content: next })} />
    </ChangesForm>
  )
}
