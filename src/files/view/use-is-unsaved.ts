import { useFileDraftsStore } from '../../kit/files/drafts-store'
import { getFileDraft } from '../../kit/files/file-drafts'

/** Whether the file has text that is not on the disk. Unlike the text itself this doesn't change with every key. */
export function useIsUnsaved(path: string): boolean {
  return useFileDraftsStore(() => getFileDraft(path) !== undefined)
}
