// Which files can go out with a message, and what a model must be able to read for them.

/** With the extension that file pickers know each by. */
const mimeTypes = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/heic': 'heic',
  'image/heif': 'heif',
  'application/pdf': 'pdf',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'docx',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': 'pptx',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'xlsx',
  'application/vnd.oasis.opendocument.text': 'odt',
  'application/vnd.oasis.opendocument.presentation': 'odp',
  'application/vnd.oasis.opendocument.spreadsheet': 'ods',
  'text/*': 'txt text md markdown log csv',
  'application/json': 'json',
  'application/ld+json': 'jsonld',
  'application/toml': 'toml',
  'application/x-toml': 'toml',
  'application/x-yaml': 'yaml',
  'application/xml': 'xml',
  'application/yaml': 'yaml',
}

const extensions = (
  'bat c cc cjs cmd conf cpp cs css csv cts dart diff docx drawio excalidraw env erl ex exs fs fsx go gql graphql h har hh hcl ' +
  'heic heif hpp hrl htm html ini ipynb java jl js json jsonl jsx kt kts log lua md mdx mjs mts ndjson odp ods odt patch php ' +
  'proto pptx ps1 py r rb rs sass scala scss sh sol sql svelte svg swift tf toml ts tsx txt vue xml xlsx yaml yml zig zsh'
).split(' ')

/** Without their dots, for pickers that know no types. */
export const acceptedAttachmentExtensions: readonly string[] = [
  ...new Set([...extensions, ...Object.values(mimeTypes).flatMap((names) => names.split(' '))]),
].sort()

const officeExtensions = new Set(['docx', 'pptx', 'xlsx', 'odt', 'odp', 'ods'])

export function attachmentExtension(name: string): string {
  const dot = name.lastIndexOf('.')
  return dot < 0 ? '' : name.slice(dot + 1).toLowerCase()
}

/** Without parameters such as the character set. */
export function attachmentBaseMimeType({ type }: { type: string }): string {
  return (type.split(';')[0] ?? '').trim().toLowerCase()
}

export function isOfficeDocumentName(name: string): boolean {
  return officeExtensions.has(attachmentExtension(name))
}

export type Modality = 'image' | 'audio' | 'video' | 'pdf' | 'text'

function attachmentModality(mimeType: string): Modality | undefined {
  const type = attachmentBaseMimeType({ type: mimeType })
  return type === 'application/pdf' ? 'pdf' : (['image', 'audio', 'video', 'text'] as const).find((kind) => type.startsWith(`${kind}/`))
}

/** The attachments that a model with these input modalities cannot read. */
export function findUnsupportedModalities<Attachment extends { mimeType: string }>(
  attachments: readonly Attachment[],
  supportedModalities: readonly string[],
): { attachment: Attachment; modality: Modality }[] {
  const supported = new Set(supportedModalities.map((modality) => modality.toLowerCase()))
  return attachments.flatMap((attachment) => {
    const modality = attachmentModality(attachment.mimeType)
    return modality && !supported.has(modality) ? [{ attachment, modality }] : []
  })
}
