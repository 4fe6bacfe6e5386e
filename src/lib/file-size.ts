const units = ['B', 'KB', 'MB', 'GB'] as const

/** "512 B", "1.5 KB", "24 MB". Empty for what is no size. */
export function formatFileSize(bytes: number | null | undefined): string {
  if (typeof bytes !== 'number' || !Number.isFinite(bytes) || bytes < 0) return ''
  let size = bytes
  let unit = 0
  for (; Math.round(size) >= 1024 && unit < units.length - 1; unit++) size /= 1024
  return `${unit > 0 && size < 9.95 ? size.toFixed(1) : Math.round(size)} ${units[unit]}`
}
