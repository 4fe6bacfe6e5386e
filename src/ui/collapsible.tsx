/*
 * Dresses the collapsible of Base UI in the app's classes and slots. The root passes its props
 * straight through, while trigger and content merge the caller's classes after their own. Whether
 * it is open is left to the library or to the props of the root.
 */
import { Collapsible as BaseCollapsible } from '@base-ui/react/collapsible'
import { childElement } from './as-child'
import { mergeClassNames, type WithClassName } from './class-names'

export function Collapsible(props: BaseCollapsible.Root.Props) {
  return <BaseCollapsible.Root data-slot="collapsible" {...props} />
}

/**
 * The library also accepts a function as `className`. `clsx` would silently drop one, so the type
 * allows only text.
 */
type CollapsibleTriggerProps = WithClassName<BaseCollapsible.Trigger.Props> & { asChild?: boolean }

/** A row of full width; what marks it as open or closed is drawn by the caller. */
export function CollapsibleTrigger({ asChild, className, children, ...props }: CollapsibleTriggerProps) {
  const element = childElement(asChild, children)
  // `render` comes after the spread because `asChild` takes precedence over a `render` among the
  // props. The child is then the trigger itself, so it isn't passed as content as well.
  return (
    <BaseCollapsible.Trigger
      data-slot="collapsible-trigger"
      className={mergeClassNames(
        'flex min-h-7 w-full items-center justify-between gap-2 rounded-md px-2 text-start text-ui hover:bg-hover active:bg-active',
        'disabled:pointer-events-none disabled:opacity-50',
        className,
      )}
      {...props}
      render={element ?? props.render}
    >
      {element ? undefined : children}
    </BaseCollapsible.Trigger>
  )
}

export function CollapsibleContent({ className, ...props }: WithClassName<BaseCollapsible.Panel.Props>) {
  // Only the opacity moves, for 100 ms each way; the height changes at once. With reduced motion
  // there is no fade.
  return (
    <BaseCollapsible.Panel
      data-slot="collapsible-content"
      className={mergeClassNames(
        'transition-opacity duration-100 ease-out data-starting-style:opacity-0 data-ending-style:opacity-0 motion-reduce:transition-none',
        className,
      )}
      {...props}
    />
  )
}
