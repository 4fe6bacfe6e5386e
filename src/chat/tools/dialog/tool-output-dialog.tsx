import { DiagramViewer } from './diagram-viewer'
import { ImageGalleryViewer } from './image-gallery-viewer'
import { OutputView } from './output-view'
import type { ViewerProps } from './viewer-frame'

/** Shows something of the chat large, in the viewer that fits it. */
export function ToolOutputDialog(props: ViewerProps) {
  const { image, mermaid } = props.popup
  if (image) return <ImageGalleryViewer {...props} image={image} />
  return mermaid ? <DiagramViewer {...props} diagram={mermaid} /> : <OutputView {...props} />
}
