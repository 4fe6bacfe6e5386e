/*
 * Looks up a variant's name in a table and draws the text with the component found there; the same
 * table yields the type of allowed names. The hover effects hold no state: the outer span is the
 * Tailwind `group`, and its inner spans answer the hover with transitions. Where the text is drawn
 * more than once, just one copy reaches screen readers.
 */
import type { ComponentProps, ComponentType, CSSProperties } from 'react'
import { mergeClassNames } from '../class-names'

type TextProps = ComponentProps<'span'>

function StaticText(props: TextProps) {
  return <span {...props} />
}

/** Text that is still being written. */
function GeneratedText({ className, children, ...props }: TextProps) {
  // Missing or empty text leaves no empty box in the line, while a 0 is still drawn.
  if (children == null || children === '') return null
  return (
    <span className={mergeClassNames('mv-text-generate inline-block align-baseline', className)} {...props}>
      {children}
    </span>
  )
}

const slide = 'absolute inset-0 transition-transform duration-500 ease-in-out group-hover:duration-300'

/** One copy slides out at the top while the next one follows from below. */
function GlitchText({ className, children, ...props }: TextProps) {
  // The invisible copy gives the span its size, because the two sliding ones are absolute and take
  // no room. It isn't read aloud either, so the second copy is the one that is.
  return (
    <span className={mergeClassNames('group relative inline-block overflow-hidden', className)} {...props}>
      <span className="invisible">{children}</span>
      <span className={mergeClassNames(slide, 'group-hover:-translate-y-full')}>{children}</span>
      <span aria-hidden="true" className={mergeClassNames(slide, 'translate-y-full group-hover:translate-y-0')}>
        {children}
      </span>
    </span>
  )
}

/**
 * The delay of each letter is an inline style, which only an important class can override for
 * reduced motion.
 */
const letterClasses =
  'inline-block pb-[0.15em] transition-transform duration-250 ease-in-out group-hover:-translate-y-full motion-reduce:delay-0!'

/** The text moves letter by letter. */
function HoverEnterText({ className, children, ...props }: TextProps) {
  if (typeof children !== 'string') return null
  // The letter at index 3 starts 75ms after the first. A plain space would collapse in its
  // inline-block, hence the no-break space.
  const letters = [...children].map((letter, index) => (
    <span key={index} className={letterClasses} style={{ transitionDelay: `${index * 25}ms` }}>
      {letter === ' ' ? '\u00a0' : letter}
    </span>
  ))
  return (
    <span className={mergeClassNames('group relative inline-block overflow-hidden leading-[0.9] whitespace-nowrap', className)} {...props}>
      <span className="sr-only">{children}</span>
      <span aria-hidden="true" className="block">
        {letters}
      </span>
      <span aria-hidden="true" className="absolute inset-x-0 top-full block">
        {letters}
      </span>
    </span>
  )
}

function ShakingText({ className, ...props }: TextProps) {
  return <span className={mergeClassNames('mv-text-shake inline-block text-primary', className)} {...props} />
}

/**
 * The origin isn't part of the transition and flips at once: the line grows from the left, then
 * shrinks towards the right.
 */
const underline =
  'absolute inset-x-0 bottom-0 h-px origin-right scale-x-0 bg-current transition-transform duration-300 ease-in-out ' +
  'group-hover:origin-left group-hover:scale-x-100'

/** A line grows under the text from the left and leaves to the right, in either direction of writing. */
function UnderlinedText({ className, children, ...props }: TextProps) {
  return (
    <span className={mergeClassNames('group relative inline-block text-primary', className)} {...props}>
      {children}
      <span className={underline} />
    </span>
  )
}

/**
 * The first row is the fallback of `TextEffect`, so `static` has to stay there.
 */
export const textEffectVariants = [
  { variant: 'static', component: StaticText },
  { variant: 'generate-effect', component: GeneratedText },
  { variant: 'glitch', component: GlitchText },
  { variant: 'hover-enter', component: HoverEnterText },
  { variant: 'shake', component: ShakingText },
  { variant: 'hover-decoration', component: UnderlinedText },
] as const satisfies { variant: string; component: ComponentType<TextProps> }[]

export type TextEffectVariant = (typeof textEffectVariants)[number]['variant']

export function TextEffect({ variant = 'static', ...props }: TextProps & { variant?: TextEffectVariant; style?: CSSProperties }) {
  const { component: Text } = textEffectVariants.find((row) => row.variant === variant) ?? textEffectVariants[0]
  return <Text {...props} />
}
