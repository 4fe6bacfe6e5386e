/*
 * Lists a folder through the runtime's file API and reports it as loading, missing, ready or
 * failed. Each result is stored with the folder it belongs to and shown only while that folder is
 * asked for; otherwise the hook answers `loading`, as it does for an empty folder.
 */
import { useEffect, useState } from 'react'
import { useRuntimeApis } from '../../runtime/apis'
import { isFileSystemError, type DirectoryEntry } from '../../runtime/files/files-api'
import { explainFailure } from '../../sessions/describe-failure'

export type FolderListing =
  | { status: 'loading' | 'missing' | 'ready'; entries: readonly DirectoryEntry[] }
  | { status: 'failed'; entries: readonly DirectoryEntry[]; reason: string }

const loading: FolderListing = { status: 'loading', entries: [] }

export function useFolderListing(folder: string): FolderListing {
  const { files } = useRuntimeApis()
  const [known, setKnown] = useState({ folder: '', listing: loading })
  useEffect(() => {
    if (!folder) return undefined
    // Cleared by the cleanup, so a slow answer for a folder already left can't overwrite a newer
    // one.
    let isWanted = true
    void files
      ?.listDirectory(folder)
      .then(({ entries }): FolderListing => ({ status: 'ready', entries }), describeFailure)
      .then((listing) => isWanted && setKnown({ folder, listing }))
    return () => {
      isWanted = false
    }
  }, [files, folder])
  return known.folder === folder ? known.listing : loading
}

function describeFailure(error: unknown): FolderListing {
  if (isFileSystemError(error) && error.reason === 'not-found') return { status: 'missing', entries: [] }
  return { status: 'failed', entries: [], reason: explainFailure(error) }
}
