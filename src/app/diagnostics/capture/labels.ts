type LabelKind = 'session' | 'directory' | 'message'

const labels = new Map<string, string>()
const counts = new Map<LabelKind, number>()

/** Stands for an id or a folder: the same one as long as the window stays with its server. */
export function diagnosticLabel(kind: LabelKind, value: string): string {
  const key = `${kind} ${value}`
  const held = labels.get(key)
  if (held) return held
  const number = (counts.get(kind) ?? 0) + 1
  const label = `${kind}-${number}`
  counts.set(kind, number)
  labels.set(key, label)
  return label
}

export function forgetLabels(): void {
  labels.clear()
  counts.clear()
}
