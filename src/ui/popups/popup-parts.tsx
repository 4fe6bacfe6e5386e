import { createContext, useContext, useImperativeHandle, useLayoutEffect, useState, type ComponentType, type ReactNode } from 'react'
import { useStore } from 'zustand'
import { useLateModule } from '../late-module'
import { createEarlyPopup, EarlyTrigger, type EarlyPopup, type PopupKind, type TriggerProps } from './early-trigger'
import { latePopups, popups, type PopupLibrary } from './late-library'

// Root, trigger and content of everything that opens from an element. Mounted after the library has arrived, they are simply the
// library's. Mounted before, the trigger is drawn without it and stays the same element for good, so that it loses neither a
// press nor the focus: the library's root is later mounted beside it, is handed the content, and lends the trigger its behaviour.

const EarlyContext = createContext<Partial<Record<PopupKind, EarlyPopup>>>({})

type RootProps = { open?: boolean; defaultOpen?: boolean; children?: unknown }
type AnyParts = { Root: ComponentType<RootProps>; Trigger: ComponentType<TriggerProps> }

const partsOf = (library: PopupLibrary, kind: PopupKind) => library[kind] as unknown as AnyParts

export function PopupRoot<Props extends RootProps>({ kind, props }: { kind: PopupKind; props: Props }) {
  const outer = useContext(EarlyContext)
  const [popup] = useState(() => (latePopups.get() ? undefined : createEarlyPopup()))
  const [inner] = useState(() => (popup || outer[kind] ? { ...outer, [kind]: popup } : outer))
  const { Root } = popup ? { Root: null } : partsOf(popups(), kind)
  return (
    <EarlyContext value={inner}>
      {Root ? <Root {...props} /> : (props.children as ReactNode)}
      {popup && <RootBeside kind={kind} popup={popup} props={props} />}
    </EarlyContext>
  )
}

export function PopupTrigger({ kind, props }: { kind: PopupKind; props: object }) {
  const popup = useContext(EarlyContext)[kind]
  if (popup) return <EarlyTrigger kind={kind} popup={popup} props={props as TriggerProps} />
  const { Trigger } = partsOf(popups(), kind)
  return <Trigger {...props} />
}

/** The children of a popup see the contexts around its root, but not always those between the root and the popup. */
export function PopupContent({ kind, children }: { kind: PopupKind; children: (library: PopupLibrary) => ReactNode }) {
  const popup = useContext(EarlyContext)[kind]
  useLayoutEffect(() => {
    popup?.setState({ content: children })
    return () => popup?.setState({ content: null })
  }, [popup, children])
  return popup ? null : children(popups())
}

type BesideProps = { kind: PopupKind; popup: EarlyPopup; props: RootProps }

function RootBeside(props: BesideProps) {
  const library = useLateModule(latePopups, props.props.open ?? props.props.defaultOpen)
  return library && <MountedRoot {...props} library={library} />
}

function MountedRoot({ kind, popup, props, library }: BesideProps & { library: PopupLibrary }) {
  const { Root, Trigger } = partsOf(library, kind)
  const asked = useStore(popup, (state) => state.asked)
  const content = useStore(popup, (state) => state.content)
  return (
    <Root {...props}>
      {asked && <Trigger {...asked} render={(lent: TriggerProps) => <Lender popup={popup} lent={lent} />} />}
      {content?.(library)}
    </Root>
  )
}

/** Stands where the library's trigger would draw its element. */
function Lender({ popup, lent }: { popup: EarlyPopup; lent: TriggerProps }) {
  const element = useStore(popup, (state) => state.element)
  useImperativeHandle(lent.ref, () => element!, [element])
  useLayoutEffect(() => popup.setState({ lent }), [popup, lent])
  return null
}
