import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useFileDraftsStore } from '../../kit/files/drafts-store'
import { listUnsavedFiles } from '../../kit/files/file-drafts'
import { saveFileDraft } from '../../kit/files/save-draft'
import { useI18n } from '../../i18n/i18n-provider'
import { pathBaseName } from '../../lib/paths'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { PanelNotice } from '../../ui/panel-notice'

/** In milliseconds. What is saved when its editor is left is not worth a word. */
const shownAfter = 600

/** Without it "No changes" would be said of a file that was just written in. Draws nothing while all is saved. */
export function UnsavedFilesNotice({ directory }: { directory: string }) {
  const { t } = useI18n()
  const panelDirectory = useChatDirectory() ?? directory
  const paths = useFileDraftsStore(useShallow(() => listUnsavedFiles(directory)))
  const [shown, setShown] = useState<readonly string[]>([])
  useEffect(() => {
    const timer = setTimeout(() => setShown(paths), paths.length > 0 ? shownAfter : 0)
    return () => clearTimeout(timer)
  }, [paths])
  if (shown.length === 0) return null

  const save = async () => {
    for (const path of shown) {
      const { status } = await saveFileDraft(directory, path)
      // In the editor the user decides what becomes of the text.
      if (status !== 'saved' && status !== 'unchanged') return useUIStore.getState().openContextFile(panelDirectory, path)
    }
  }
  return (
    <PanelNotice
      role="status"
      actions={
        <Button size="xs" variant="outline" onClick={() => void save()}>
          {t('gitView.unsaved.save')}
        </Button>
      }
    >
      {shown.length === 1 ? t('gitView.unsaved.one', { name: pathBaseName(shown[0]) }) : t('gitView.unsaved.many', { count: shown.length })}
    </PanelNotice>
  )
}
