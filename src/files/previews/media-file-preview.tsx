/*
 * Plays an audio or video file, with its length, dimensions and size above the player. What the
 * player learns is kept together with the `src` it belongs to, so another `src` starts without the
 * facts or the failure of the former. A failure shows the download instead of the player and tells
 * the parent; when that answers with a new `src` under the same name, a fresh player goes on where
 * the old one stopped.
 */
import { type ComponentProps, type ReactNode, useRef, useState } from 'react'
import { formatFileSize } from '../../i18n/file-size'
import { useI18n } from '../../i18n/i18n-provider'
import { Placeholder } from '../../ui/placeholder'
import { ArtifactInfoBar } from './artifact-info-bar'

type MediaFilePreviewProps = {
  kind: 'audio' | 'video'
  src: string
  name: string
  sizeBytes: number | undefined
  /** Offered when the browser can't play the file. */
  download: ReactNode
  /** Another `src` may follow, with which it goes on. */
  onFailure(): void
}

type Facts = { src: string; duration?: number; dimensions?: string; hasFailed?: boolean }

/** Plays a film or a sound. */
export function MediaFilePreview({ kind, src, name, sizeBytes, download, onFailure }: MediaFilePreviewProps) {
  const { t } = useI18n()
  const [known, setKnown] = useState<Facts>({ src })
  // Decided while rendering: a new `src` brings the player back at once, without waiting for an
  // effect to clear the failure.
  const facts: Facts = known.src === src ? known : { src }
  /** Where it stopped. */
  const place = useRef({ name, time: 0, isPlaying: false })
  const player: ComponentProps<'video'> & ComponentProps<'audio'> = {
    src,
    title: name,
    controls: true,
    preload: 'metadata',
    onError({ currentTarget }) {
      // Noted before the state changes, since the placeholder then takes the player's place.
      place.current = { name, time: currentTarget.currentTime, isPlaying: !currentTarget.paused }
      setKnown({ src, hasFailed: true })
      onFailure()
    },
    onLoadedMetadata({ currentTarget }) {
      const { duration } = currentTarget
      const { name: former, time, isPlaying } = place.current
      // Used up at once, so that the old position is applied a single time.
      place.current = { name, time: 0, isPlaying: false }
      // The name decides, since the `src` has changed: another file starts from its beginning.
      if (former === name && time > 0) currentTarget.currentTime = time
      // Browsers may refuse to play without a click. It then stays paused at its place.
      if (former === name && isPlaying) currentTarget.play().catch(() => {})
      // Sounds, and films without a picture track, have no dimensions to show.
      const size = currentTarget instanceof HTMLVideoElement && currentTarget.videoWidth > 0 ? currentTarget : null
      setKnown({
        src,
        ...(Number.isFinite(duration) && { duration }),
        ...(size && { dimensions: formatDimensions(size.videoWidth, size.videoHeight) }),
      })
    },
  }
  return (
    <div className="flex h-full min-h-0 flex-col">
      <ArtifactInfoBar items={[formatPlayTime(facts.duration), facts.dimensions, formatFileSize(sizeBytes)]} />
      {facts.hasFailed ? (
        <Placeholder isFailure action={download}>
          {t('filesView.artifact.media.unplayable')}
        </Placeholder>
      ) : kind === 'video' ? (
        <div className="flex min-h-0 flex-1 items-center justify-center p-3">
          <video key={src} {...player} playsInline className="max-h-full max-w-full" />
        </div>
      ) : (
        <div className="m-auto flex w-full max-w-md flex-col items-center gap-4 p-6">
          <p className="max-w-full truncate font-medium" dir="auto">
            {name}
          </p>
          <audio key={src} {...player} className="w-full" />
        </div>
      )}
    </div>
  )
}

export function formatDimensions(width: number, height: number): string {
  return `${width} × ${height}`
}

/** "0:07", "12:34", "1:02:03". */
function formatPlayTime(seconds: number | undefined): string {
  if (seconds === undefined) return ''
  // Rounded before it is divided: 59.6 gives "1:00", not "0:60".
  const whole = Math.round(seconds)
  // 3723 seconds become 1, 2 and 3, shown as "1:02:03". For 7 seconds the hour is 0 and is left
  // out, which gives "0:07".
  const parts = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60]
  const shown = parts[0] === 0 ? parts.slice(1) : parts
  return shown.map((part, index) => (index === 0 ? String(part) : String(part).padStart(2, '0'))).join(':')
}
