/*
 * Shows a picture fitted to its area or at a chosen scale, with zooming by buttons, gestures and
 * double click. The scale comes from the picture's natural size, the measured area and the choice,
 * if there is one. `zoomTo` notes which point of the picture lies under the pointer and sets the
 * scale; the layout effect then scrolls until that point is back in its place. The anchor ref
 * carries the point from one to the other, and from one zoom step to the next.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { formatFileSize } from '../../../i18n/file-size'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { mergeClassNames } from '../../../ui/class-names'
import { IconButton } from '../../../ui/icon-button'
import { pictureGround } from '../../../ui/picture-ground'
import { Placeholder } from '../../../ui/placeholder'
import { ArtifactInfoBar } from '../artifact-info-bar'
import { formatDimensions } from '../media-file-preview'
import { clampZoom, imagePadding, scaleToFit, type Size, stepZoom } from './image-zoom'
import { useDragScrolling } from './use-drag-scrolling'
import { useZoomGestures } from './use-zoom-gestures'

type ImageFileViewerProps = { src: string; name: string; sizeBytes: number | undefined }

/** Shows a picture as a whole, or as large as wanted. */
export function ImageFileViewer(props: ImageFileViewerProps) {
  // The key makes another `src` start anew: scale, size, failure and anchor of the former picture
  // are dropped.
  return <Viewer key={props.src} {...props} />
}

/** A point of the picture, and where on the screen it is to stay. */
type Anchor = { imageX: number; imageY: number; clientX: number; clientY: number; left: number; top: number }

function Viewer({ src, name, sizeBytes }: ImageFileViewerProps) {
  const { t } = useI18n()
  const areaRef = useRef<HTMLDivElement>(null)
  const imageRef = useRef<HTMLImageElement>(null)
  // A ref, as it changes nothing that is drawn.
  const anchor = useRef<Anchor | null>(null)
  /** Null: as large as fits. */
  const [chosenScale, setChosenScale] = useState<number | null>(null)
  // In the picture's own pixels. Null until it has loaded, and `zoomTo` does nothing before that.
  const [natural, setNatural] = useState<Size | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const [area, setArea] = useState<Size | null>(null)
  const fitScale = scaleToFit(natural, area)
  // Without a choice the scale follows the area, so a fitted picture is refitted when the area is
  // resized.
  const scale = chosenScale ?? fitScale
  // A fitted picture never counts as overflowing. Otherwise the padding is added twice, for both
  // sides: a picture 800 wide at scale 2 needs 1600 and two paddings.
  const isOverflowing =
    chosenScale !== null &&
    natural !== null &&
    area !== null &&
    (natural.width * scale + 2 * imagePadding > area.width || natural.height * scale + 2 * imagePadding > area.height)
  const { isDragging, handlers } = useDragScrolling(isOverflowing)

  useEffect(() => {
    const element = areaRef.current
    if (!element) return
    // Called once when observing begins, too, which gives the first size. The client size leaves
    // out scroll bars.
    const observer = new ResizeObserver(() => setArea({ width: element.clientWidth, height: element.clientHeight }))
    observer.observe(element)
    return () => observer.disconnect()
  }, [])

  // Takes the point that is to stay in coordinates of the window, as pointer events and
  // `getBoundingClientRect` give them.
  function zoomTo(nextScale: number, clientX: number, clientY: number): void {
    const [image, element, held] = [imageRef.current, areaRef.current, anchor.current]
    if (!image || !element || !natural) return
    const box = image.getBoundingClientRect()
    const ratio = box.width / natural.width
    // Also turns away NaN, which a width of 0 divided by 0 gives.
    if (!(ratio > 0)) return
    // The former anchor holds as long as neither the pointer nor the scroll position has changed.
    // Any scrolling in between makes a new one from what now lies under the pointer.
    const { scrollLeft: left, scrollTop: top } = element
    // A picture that still fits stays in the middle, away from the pointer. Once it is large enough, its point comes back there.
    const isHeld = held?.clientX === clientX && held.clientY === clientY && held.left === left && held.top === top
    // A picture 1000 wide, drawn 500 wide from 200 on, has a ratio of 0.5. With the pointer at
    // 300, `imageX` is (300 - 200) / 0.5 = 200.
    if (!isHeld) anchor.current = { imageX: (clientX - box.left) / ratio, imageY: (clientY - box.top) / ratio, clientX, clientY, left, top }
    // The next turn of the wheel starts from what this one has made.
    flushSync(() => setChosenScale(clampZoom(nextScale, fitScale)))
  }

  // Runs after the new size is in the document but before it is painted, so the picture doesn't
  // jump.
  useLayoutEffect(() => {
    const [wanted, image, element] = [anchor.current, imageRef.current, areaRef.current]
    // Back at fitting, an old point must not steer the next zoom.
    if (chosenScale === null) anchor.current = null
    if (!wanted || !image || !element || chosenScale === null || !natural) return
    const box = image.getBoundingClientRect()
    const ratio = box.width / natural.width
    // If the picture above is now drawn at scale 1 from 150 on, its point lies at 150 + 200 = 350.
    // Scrolling by 50 brings it back to 300.
    element.scrollLeft += box.left + wanted.imageX * ratio - wanted.clientX
    element.scrollTop += box.top + wanted.imageY * ratio - wanted.clientY
    // Read back, because the browser limits how far it scrolls. `zoomTo` compares with what was
    // really reached.
    anchor.current = { ...wanted, left: element.scrollLeft, top: element.scrollTop }
  }, [chosenScale, natural])

  useZoomGestures({ area: areaRef, scale, zoomTo })

  // The buttons have no point of their own to keep, so the middle of the area stays.
  function zoomAroundCenter(nextScale: number): void {
    const box = areaRef.current?.getBoundingClientRect()
    if (box) zoomTo(nextScale, box.left + box.width / 2, box.top + box.height / 2)
  }

  // What needs the natural size is disabled until the picture has loaded. The percentage shows the
  // scale in use, fitted or chosen, and a click on it goes to 100%.
  const controls = (
    <>
      <IconButton
        icon="subtract"
        label={t('filesView.artifact.image.zoomOut')}
        className="size-6"
        disabled={!natural}
        onClick={() => zoomAroundCenter(stepZoom(scale, 'out'))}
      />
      <Button
        variant="ghost"
        size="xs"
        title={t('filesView.artifact.image.actualTitle')}
        className="min-w-13 tabular-nums"
        disabled={!natural}
        onClick={() => zoomAroundCenter(1)}
      >
        {Math.round(scale * 100)}%
      </Button>
      <IconButton
        icon="add"
        label={t('filesView.artifact.image.zoomIn')}
        className="size-6"
        disabled={!natural}
        onClick={() => zoomAroundCenter(stepZoom(scale, 'in'))}
      />
      <Button
        variant="chip"
        size="xs"
        title={t('filesView.artifact.image.fitTitle')}
        aria-pressed={chosenScale === null}
        onClick={() => setChosenScale(null)}
      >
        {t('filesView.artifact.image.fit')}
      </Button>
    </>
  )

  // A double click on a fitted picture shows it at its actual size around the pointer; at any
  // chosen scale it goes back to fitting.
  return (
    <div className="flex h-full min-h-0 flex-col">
      <ArtifactInfoBar items={[natural && formatDimensions(natural.width, natural.height), formatFileSize(sizeBytes)]} actions={controls} />
      <div
        ref={areaRef}
        // A picture that is larger than its box is moved with the arrow keys, too.
        tabIndex={0}
        role="region"
        aria-label={name}
        className={mergeClassNames(
          'min-h-0 flex-1 touch-pan-x touch-pan-y -outline-offset-2',
          // Fitting must not depend on scroll bars that come and go with it.
          chosenScale === null ? 'overflow-hidden' : 'overflow-auto',
          isOverflowing && (isDragging ? 'cursor-grabbing' : 'cursor-grab'),
        )}
        onDoubleClick={({ clientX, clientY }) => (chosenScale === null ? zoomTo(1, clientX, clientY) : setChosenScale(null))}
        {...handlers}
      >
        {hasFailed ? (
          <Placeholder isFailure>{t('filesView.artifact.image.failed')}</Placeholder>
        ) : (
          <div className="flex size-max min-h-full min-w-full items-center justify-center" style={{ padding: imagePadding }}>
            <img
              ref={imageRef}
              src={src}
              alt={name}
              draggable={false}
              className={`max-w-none select-none ${pictureGround}`}
              // Until its size is known it would be drawn at any.
              style={natural ? { width: natural.width * scale, height: natural.height * scale } : { width: 0, height: 0 }}
              onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => setNatural({ width: naturalWidth, height: naturalHeight })}
              onError={() => setFailed(true)}
            />
          </div>
        )}
      </div>
    </div>
  )
}
