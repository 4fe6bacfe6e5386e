/*
 * Fetches the two versions of a changed picture from the server and shows them side by side or one
 * below the other. Until the answer comes, an empty box of fixed height holds the place. A failed
 * request is stored as a pair of nulls, so it ends in the same message as an answer without
 * pictures.
 */
import { useEffect, useState } from 'react'
import { changedPicturesSchema, type ChangedPictures } from '../../contract/git-pictures'
import { useI18n } from '../../i18n/i18n-provider'
import { callServer } from '../../runtime/call-server'
import { pictureGround } from '../../ui/picture-ground'
import type { DiffSource } from './diff-source'
import type { FileChange } from './review-files'

type PictureDiffProps = {
  directory: string
  file: FileChange
  source: DiffSource
  isSplit: boolean
  /** Another one each time the picture has changed. */
  version: string
}

/** In pixels, with nothing in it yet. */
export const unreadPictureHeight = 160

/** A picture before and after. */
export function PictureDiff({ directory, file, source, isSplit, version }: PictureDiffProps) {
  const { t } = useI18n()
  const { path, change, status } = file
  const from = change?.from
  const [pictures, setPictures] = useState<ChangedPictures | null>(null)
  // The version isn't sent; it is among the dependencies only to read again when the picture has
  // changed. A source that is an object is compared by identity, so callers must pass the same one
  // between renders or each render asks again. The old pictures stay on screen until the new
  // answer is there.
  useEffect(() => {
    let isOver = false
    // A named scope becomes the staged flag, 'true' for "staged" and undefined for "working"; a
    // comparison puts its own fields into the query instead.
    const query = { path, from, ...(typeof source === 'string' ? { staged: source === 'staged' ? 'true' : undefined } : source) }
    callServer('/api/git/pictures', changedPicturesSchema, { directory, query }).then(
      (answer) => !isOver && setPictures(answer),
      () => !isOver && setPictures({ before: null, after: null }),
    )
    return () => {
      // A slower answer to an earlier request must not replace the pictures of a later one.
      isOver = true
    }
  }, [directory, path, from, source, version])
  if (!pictures) return <div style={{ height: unreadPictureHeight }} />
  const { before, after } = pictures
  if (!before && !after) return <p className="px-3 py-1.5 text-meta text-muted-foreground">{t('diffView.image.unavailable')}</p>
  // With only one side there, as for an added picture, that one stands alone.
  return (
    <div className={`flex gap-3 p-3 ${isSplit ? '' : 'flex-col'}`}>
      {before && <Picture source={before} caption={t('diffView.image.original')} description={t('diffView.image.originalAlt', { path })} />}
      {after && (
        <Picture
          source={after}
          caption={t(status.letter === 'A' ? 'diffView.image.new' : 'diffView.image.modified')}
          description={t('diffView.image.modifiedAlt', { path })}
        />
      )}
    </div>
  )
}

function Picture({ source, caption, description }: { source: string; caption: string; description: string }) {
  return (
    <figure className="flex min-w-0 flex-1 flex-col items-center gap-1">
      <img src={source} alt={description} className={`max-h-[60vh] max-w-full rounded-sm border object-contain ${pictureGround}`} />
      <figcaption className="text-meta text-muted-foreground">{caption}</figcaption>
    </figure>
  )
}
