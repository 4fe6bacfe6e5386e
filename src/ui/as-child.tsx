import { cloneElement, isValidElement, type ReactElement, type ReactNode, type Ref } from 'react'
import { mergeClassNames } from './class-names'
import { mergeProps } from './merge-props'
import { useSharedRef } from './shared-ref'

type ElementProps = Record<string, unknown> & { ref?: Ref<Element>; className?: string }

/** The element that takes the place of a widget's own one. Without exactly one there is none, and the widget draws itself. */
export function childElement(asChild: boolean | undefined, children: ReactNode): ReactElement<ElementProps> | undefined {
  return asChild && isValidElement<ElementProps>(children) ? children : undefined
}

/** Draws `element` with a widget's attributes and handlers on it. The element's own classes and styles win. */
export function AsChild({ element, ref, ...props }: ElementProps & { element: ReactElement<ElementProps> }) {
  const merged = mergeProps(props, element.props)
  const sharedRef = useSharedRef(ref, element.props.ref)
  return cloneElement(element, { ...merged, ref: sharedRef, className: mergeClassNames(String(merged.className ?? '')) })
}
