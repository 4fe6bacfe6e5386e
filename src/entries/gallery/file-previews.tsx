/*
 * Feeds the file preview components made-up files, so that each kind can be looked at without a
 * project behind it. The picture and the table get real content built in memory, while the font
 * and the film get data that cannot be decoded, which brings out how those previews deal with a
 * failure. Sizes are handed in as plain numbers next to the content.
 */
import { BinaryFilePreview } from '../../files/previews/binary-file-preview'
import { FontFilePreview } from '../../files/previews/font-file-preview'
import { MediaFilePreview } from '../../files/previews/media-file-preview'
import { ImageFileViewer } from '../../files/previews/pictures/image-file-viewer'
import { TableFilePreview } from '../../files/previews/tables/table-file-preview'
import { Button } from '../../ui/button'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'File previews',
  sections: [
    { title: 'A picture', render: Picture },
    { title: 'A table', render: Table },
    { title: 'A font that is none', render: Font },
    { title: 'A film that is none', render: Film },
    { title: 'Another file', render: Other },
  ],
}

const frame = 'h-80 overflow-hidden rounded-lg border'

/**
 * `sizeBytes` takes this string's length, which equals its bytes as long as the text stays ASCII.
 * It must be percent-encoded for the data URL, because the `#` of a colour would otherwise begin
 * the fragment and cut the drawing off.
 */
const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="1600" height="1200">
  <rect width="1600" height="1200" fill="#dbe7dc"/><circle cx="400" cy="300" r="200" fill="#edb449"/>
  <path d="M0 1200 600 500 1000 950 1250 700 1600 1200Z" fill="#4a7026"/></svg>`

function Picture() {
  return (
    <div className={frame}>
      <ImageFileViewer src={`data:image/svg+xml,${encodeURIComponent(drawing)}`} name="mountains.svg" sizeBytes={drawing.length} />
    </div>
  )
}

/**
 * The quoted second column holds a comma, so a reader that splits at bare commas gets five cells
 * instead of four. Row 28 becomes `29,"Harbor 0, pier 28",36,`: 28 * 37 is 1036, which leaves 36,
 * and 28 is no multiple of 3, so the last cell is empty.
 */
const rows = Array.from(
  { length: 2_500 },
  (_, row) => `${row + 1},"Harbor ${row % 7}, pier ${row % 40}",${(row * 37) % 1000},${row % 3 === 0 ? 'open' : ''}`,
)

function Table() {
  return (
    <div className={frame}>
      <TableFilePreview path="/project/piers.csv" content={['number,place,boats,state', ...rows].join('\n')} sizeBytes={98_304} />
    </div>
  )
}

/**
 * The address claims to be a font but carries the four letters `none`, hence the size of 4.
 */
function Font() {
  return (
    <div className="h-40 rounded-lg border">
      <FontFilePreview src="data:font/woff2,none" name="none.woff2" sizeBytes={4} />
    </div>
  )
}

/**
 * `onFailure` is given but does nothing, so what appears after the failed load is up to the
 * preview itself.
 */
function Film() {
  return (
    <div className="h-40 rounded-lg border">
      <MediaFilePreview kind="video" src="data:video/mp4,none" name="none.mp4" sizeBytes={4} download={<Download />} onFailure={() => {}} />
    </div>
  )
}

function Other() {
  return (
    <div className={frame}>
      <BinaryFilePreview name="report.docx" path="/project/report.docx" sizeBytes={38_912} download={<Download />} />
    </div>
  )
}

function Download() {
  return (
    <Button variant="outline" size="sm">
      Download
    </Button>
  )
}
