import { cloneElement, isValidElement, type ReactElement, type ReactNode, type Ref } from 'react'
import { mergeClassNames } from './class-names'
import { mergeProps } from './merge-props'
import { useSharedRef } from './shared-ref'

type ElementProps = Record<string, unknown> & { ref?: Ref<Element>; className?: string }

/** The element that takes the place of a widget's own one. Without exactly one there is none, and the widget draws itself. */
export function childElement(asChild: boolean | undefined, children: ReactNode): ReactElement<ElementProps> | undefined {
  return asChild && isValidElement<ElementProps>(children) ? children : undefined
}

/** The same, as the properties of a headless primitive. */
export function renderOrChildren<Render>(asChild: boolean | undefined, children: ReactNode, render: Render) {
  const element = childElement(asChild, children)
  return element ? { render: element } : { render, children }
}

/** Draws `element` with a widget's attributes and handlers on it. The element's own classes and styles win. */
export function AsChild({ element, ref, ...props }: ElementProps & { element: ReactElement<ElementProps> }) {
  const merged = mergeProps(props, element.props)
  const sharedRef = useSharedRef(ref, element.props.ref)
  return cloneElement(element, { ...merged, ref: sharedRef, className: mergeClassNames(String(merged.className ?? '')) })
}
