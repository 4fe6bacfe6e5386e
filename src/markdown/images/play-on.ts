/** In seconds. A film that gets no further has not recovered. */
const longestStumble = 5

/**
 * Goes on with a film from a new address. Each address holds for an hour or two, so one with which the film has gone on may run out
 * as well: `onPlayed` tells that.
 */
export function playOn(video: HTMLVideoElement, src: string, onPlayed: () => void, signal?: AbortSignal): void {
  const { currentTime, paused } = video
  Object.assign(video, { src, currentTime })
  if (!paused) video.play().catch(() => {})
  const notePlaying = () => {
    if (video.currentTime < currentTime + longestStumble) return
    onPlayed()
    video.removeEventListener('timeupdate', notePlaying)
  }
  video.addEventListener('timeupdate', notePlaying, { signal })
}
