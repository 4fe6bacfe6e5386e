import { mergeClassNames } from '../class-names'

const textColored = '#text-colored'

/** Marks the address of a picture that is drawn in the color of the text around it, as icons of a single color are. */
export const asTextColored = (address: string) => address + textColored

/** A picture that serves as an icon. */
export function PictureIcon({ src, className }: { src: string; className?: string }) {
  const classes = mergeClassNames('size-4 shrink-0', className)
  if (!src.endsWith(textColored)) return <img src={src} alt="" draggable={false} className={mergeClassNames('object-contain', classes)} />
  const mask = `url("${src.slice(0, -textColored.length)}") center / contain no-repeat`
  return <span aria-hidden="true" className={mergeClassNames('inline-block bg-current', classes)} style={{ mask, WebkitMask: mask }} />
}
