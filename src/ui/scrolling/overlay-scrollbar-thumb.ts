/** Free space at both ends of a track, in pixels. Half of it lies between the thumb and the edge of the container. */
export const trackInset = 4

type Extent = {
  /** Length of the part that shows. */
  visible: number
  /** Length of everything there is to scroll. */
  content: number
  /** Pixels at the start of the track that the thumb leaves free. */
  trackStart?: number
}

/** How long a thumb is and how far it moves for each scrolled pixel; null where there is nothing to scroll. */
export function measureThumb({ visible, content, trackStart = 0 }: Extent, minSize: number): { size: number; ratio: number } | null {
  const hidden = content - visible
  const track = visible - trackStart - 2 * trackInset
  // Browsers round both lengths, so a single pixel may be none.
  if (hidden <= 1 || track <= 0) return null
  // The least length never fills a short track: the thumb must be able to move.
  const size = Math.max((track * visible) / content, Math.min(minSize, track / 2))
  return { size, ratio: (track - size) / hidden }
}
