import { getFileDraft, useFileDraftsStore } from '../content/drafts-store'

/** Whether the file has text that is not on the disk. Unlike the text itself this doesn't change with every key. */
export function useIsUnsaved(path: string): boolean {
  return useFileDraftsStore(() => getFileDraft(path) !== undefined)
}
