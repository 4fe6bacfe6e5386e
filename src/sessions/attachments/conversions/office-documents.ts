import { attachmentExtension } from '../../../lib/prompt/attachment-types'
import { readDocumentArchive } from './document-archive'
import { PictureCollector } from './document-pictures'
import { DocumentReader, longestDocumentText } from './document-reader'
import { convertOpenPresentation, convertOpenSpreadsheet, convertOpenText } from './open-document'
import { convertPresentation, convertWordDocument } from './open-xml-text'
import { convertWorkbook } from './open-xml-workbook'

/** Each gives the blocks of the text one by one, and none when the document's main part is missing. */
const converters = new Map<string, (reader: DocumentReader) => Iterable<string>>(
  Object.entries({
    docx: convertWordDocument,
    pptx: convertPresentation,
    xlsx: convertWorkbook,
    odt: convertOpenText,
    odp: convertOpenPresentation,
    ods: convertOpenSpreadsheet,
  }),
)

const truncationMarker = '\n\n[Document text truncated by Morvalen]\n'

/** A document as markdown, and the pictures that this cites. Nothing for other files; fails for unsafe or damaged ones. */
export async function extractDocumentAttachments(file: File, takenNames: readonly string[] = []) {
  const convert = converters.get(attachmentExtension(file.name))
  if (!convert) return undefined
  const archive = await readDocumentArchive(file)
  const pictures = new PictureCollector(archive, file.name, takenNames)
  let whole = ''
  for (const block of convert(new DocumentReader(archive, pictures))) {
    whole += whole ? `\n${block}\n` : `${block}\n`
    if (whole.length > longestDocumentText) break
  }
  if (!whole) return undefined
  const text = truncate(whole, pictures.files)
  return {
    textFile: new File([text], file.name, { type: 'text/plain' }),
    images: pictures.files.filter(({ name }) => text.includes(`[${name}]`)),
  }
}

/** Never in the middle of a picture's name. */
function truncate(text: string, pictures: readonly File[]): string {
  if (text.length <= longestDocumentText) return text
  const cut = longestDocumentText - truncationMarker.length
  const opening = text.lastIndexOf('[', cut - 1)
  const isInCitation = pictures.some(({ name }) => text.startsWith(`[${name}]`, opening) && opening + name.length + 2 > cut)
  return text.slice(0, isInCitation ? opening : cut) + truncationMarker
}
