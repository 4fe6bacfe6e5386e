/*
 * Shows an image large and lets the reader step through the gallery it belongs to, by buttons or
 * arrow keys. The place in the gallery is state of its own, set anew when the popup changes its
 * image or opens. The size is worked out from the window and, once the image has loaded, from its
 * natural size, and it also sets the width of the frame.
 */
import { type KeyboardEvent, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { IconButton } from '../../../ui/icon-button'
import type { ToolOutputPopup } from '../popup'
import { useViewerBox, ViewerFrame, type ViewerProps } from './viewer-frame'

const arrowClasses =
  'fixed top-1/2 size-10 -translate-y-1/2 rounded-full bg-elevated text-foreground shadow-popup hover:bg-muted active:bg-subtle'

export function ImageGalleryViewer(props: ViewerProps & { image: NonNullable<ToolOutputPopup['image']> }) {
  const { popup, image, onOpenChange, isMobile } = props
  const { t, direction } = useI18n()
  const listed = image.gallery?.filter(({ url }) => url) ?? []
  // Entries without an address are dropped. If none remain, the image itself is the gallery, so
  // there is at least one entry to show.
  const gallery = listed.length > 0 ? listed : [image]
  // An index that points at nothing falls back to the entry with the same address, and without
  // such an entry to the first.
  const first =
    image.index !== undefined && gallery[image.index]
      ? image.index
      : Math.max(
          0,
          gallery.findIndex(({ url }) => url === image.url),
        )

  // While it fades out it stays where the reader has left it.
  const [place, setPlace] = useState({ image, open: popup.open, index: first })
  // Set during rendering, so React renders again before the wrong image can appear. The new place
  // holds the current `image` and `open`, which makes the condition false and ends the repetition.
  if (place.image !== image || place.open !== popup.open) setPlace({ image, open: popup.open, index: popup.open ? first : place.index })
  const shown = gallery[place.index] ?? gallery[0]!
  const title = shown.filename || popup.title || 'Image preview'
  // Goes round at both ends. Adding the length keeps the remainder from being negative: from 0 of
  // 3 images, a step of -1 gives (0 - 1 + 3) % 3 = 2.
  const step = (by: number) => setPlace({ ...place, index: (place.index + by + gallery.length) % gallery.length })

  const box = useViewerBox(isMobile ? 0.86 : 0.75, isMobile ? 0.72 : 0.75)
  const [natural, setNatural] = useState<{ url: string; width: number; height: number } | null>(null)
  // A natural size is used just for the address it was measured on. Until the shown image has
  // loaded, the box stands in for it, with a scale of 1.
  const source = natural?.url === shown.url ? natural : box
  // The smaller ratio makes both sides fit. In a box of 900 by 600, an image of 1800 by 600 is
  // halved to 900 by 300, and one of 300 by 200 is enlarged three times.
  const scale = Math.min(box.width / source.width, box.height / source.height)
  const [width, height] = [Math.max(1, Math.round(source.width * scale)), Math.max(1, Math.round(source.height * scale))]

  function stepByKey(event: KeyboardEvent): void {
    if (gallery.length < 2 || (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight')) return
    event.preventDefault()
    // The arrow that points along the reading direction goes forward: right in left-to-right
    // languages, left in the others.
    step((event.key === 'ArrowRight') === (direction === 'ltr') ? 1 : -1)
  }
  return (
    <ViewerFrame
      open={popup.open}
      closeLabel={t('chat.toolOutputDialog.image.closeAria')}
      onKeyDown={stepByKey}
      {...{ title, width, onOpenChange }}
    >
      <img
        src={shown.url}
        alt={title}
        className="mx-auto object-contain"
        style={{ width, height }}
        onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => {
          if (naturalWidth > 0 && naturalHeight > 0) setNatural({ url: shown.url, width: naturalWidth, height: naturalHeight })
        }}
      />
      {gallery.length > 1 && (
        <>
          <IconButton
            icon="arrow-left-s"
            label={t('chat.toolOutputDialog.image.previousAria')}
            className={`start-3 ${arrowClasses}`}
            onClick={() => step(-1)}
          />
          <IconButton
            icon="arrow-right-s"
            label={t('chat.toolOutputDialog.image.nextAria')}
            className={`end-3 ${arrowClasses}`}
            onClick={() => step(1)}
          />
        </>
      )}
    </ViewerFrame>
  )
}
