// How pasted and dropped files are named, and cited in the text.

/** Browsers list a pasted file twice: among the files and among the items. */
export function clipboardFiles(data: DataTransfer): File[] {
  const items = Array.from(data.items ?? [], (item) => (item.kind === 'file' ? item.getAsFile() : null))
  const files = [...data.files, ...items].filter((file) => file !== null)
  return [...new Map(files.map((file) => [`${file.name}-${file.size}`, file])).values()]
}

/** A name for each file that nothing else has, whatever the case: "image.png", "image-2.png". */
export function uniqueAttachmentNames(files: readonly Pick<File, 'name' | 'type'>[], takenNames: Iterable<string>): string[] {
  const taken = new Set(Array.from(takenNames, (name) => name.toLowerCase()))
  return files.map((file) => {
    // Brackets and line ends would break the reference.
    const wanted = file.name.replace(/[[\]\r\n]/g, '_').trim() || `image.${/^image\/(\w+)/.exec(file.type)?.[1] ?? 'png'}`
    const dot = wanted.lastIndexOf('.')
    const [base, extension] = dot > 0 ? [wanted.slice(0, dot), wanted.slice(dot)] : [wanted, '']
    let name = wanted
    for (let count = 2; taken.has(name.toLowerCase()); count += 1) name = `${base}-${count}${extension}`
    taken.add(name.toLowerCase())
    return name
  })
}

export function fileWithName(file: File, name: string): File {
  return file.name === name ? file : new File([file], name, { type: file.type, lastModified: file.lastModified })
}

export function attachmentReferenceText(names: readonly string[]): string {
  return names.map((name) => `[${name}]`).join(' ')
}

export function combinePastedText(pastedText: string, references: string): string {
  if (!pastedText.trim()) return references
  return !references || /\s/.test(pastedText.slice(-1)) ? pastedText + references : `${pastedText} ${references}`
}

/** What stands in one line with the end of a code block makes it go on. */
const bareFence = /^ {0,3}(`{3,}|~{3,})[ \t]*$/

/** Keeps an insertion apart from the words around it. At the end of the text it leaves room for the next word. */
export function fitInsertion(insertion: string, before: string, after: string): string {
  if (!insertion) return ''
  const isBehindFence = bareFence.test(before.slice(before.lastIndexOf('\n') + 1))
  const blank = /[^\s([{]/.test(before.slice(-1)) && /\S/.test(insertion.charAt(0)) ? ' ' : ''
  const lead = isBehindFence ? '\n' : blank
  const trail = /\S/.test(insertion.slice(-1)) && !/[\s.,;:!?)\]}]/.test(after.charAt(0)) ? ' ' : ''
  return lead + insertion + trail
}
