/** In rem. */
const rowGap = 0.75
const mostHeight = 30
/** Below so much of its ratio an image goes to the next line, in rem. */
const leastWidth = 8

/** A paragraph of nothing but loaded images becomes a row in which all of them have the same height. */
export function layoutMarkdownImageRow(paragraph: Element): void {
  const images = readRow(paragraph)
  if (!(paragraph instanceof HTMLElement) || !images) return
  const ratios = images.map(({ image }) => image.naturalWidth / image.naturalHeight)
  const sum = ratios.reduce((total, ratio) => total + ratio, 0)
  const height = Math.min(...images.map(({ image }) => image.naturalHeight))
  paragraph.setAttribute('data-morvalen-markdown-image-row', 'true')
  Object.assign(paragraph.style, {
    display: 'flex',
    flexWrap: 'wrap',
    alignItems: 'flex-start',
    gap: `${rowGap}rem`,
    maxWidth: `calc(min(${mostHeight}rem, ${height}px) * ${sum} + ${(images.length - 1) * rowGap}rem)`,
  })
  images.forEach(({ label, image }, index) => {
    const ratio = ratios[index] ?? 1
    Object.assign(label.style, {
      flex: `${ratio} 1 0px`,
      minWidth: `${leastWidth * ratio}rem`,
      maxWidth: `min(${image.naturalWidth}px, ${mostHeight * ratio}rem)`,
      margin: '0',
    })
    image.style.width = '100%'
  })
}

function readRow(paragraph: Element): { label: HTMLElement; image: HTMLImageElement }[] | null {
  const nodes = [...paragraph.childNodes].filter((node) => !(node instanceof Text && !node.data.trim()))
  if (paragraph.localName !== 'p' || nodes.length < 2) return null
  const images = nodes.flatMap((node) => {
    const isLabel = node instanceof HTMLElement && node.hasAttribute('data-morvalen-markdown-image-label')
    const image = isLabel ? node.querySelector('img') : null
    return isLabel && image && image.naturalWidth > 0 && image.naturalHeight > 0 ? [{ label: node, image }] : []
  })
  return images.length === nodes.length ? images : null
}
