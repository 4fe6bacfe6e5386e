/*
 * Puts the controls for the next prompt in a row: agent, model and thinking variant.
 * `useModelChoice` supplies one `choice`, from the chat's own `selection` if there is one and
 * otherwise from the window's, and the parts below read and change only that. State kept here says
 * just which popover or sheet is open. On a phone the pickers are sheets, elsewhere popovers, and
 * the model lists are loaded on demand.
 */
import { memo, useEffect, useRef, useState } from 'react'
import type { SelectedModel } from '../../config/directory-config'
import { useI18n } from '../../i18n/i18n-provider'
import { isAutoModel } from '../../contract/auto-model'
import { recordStartupTrace } from '../../runtime/startup-trace'
import { useChatScope } from '../../sessions/chat-scope'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { keepFocus } from '../../ui/keep-focus'
import { Icon } from '../../ui/icons/icon'
import { useKeysAhead } from '../../ui/keys-ahead'
import { lateModule, useLateModule } from '../../ui/late-module'
import { lateView } from '../../ui/late-view'
import { MobileOverlay } from '../../ui/dialogs/mobile-overlay'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popups/popover'
import { preloadProviderLogos } from '../../ui/icons/provider-logos'
import { MarqueeText } from '../../ui/text/marquee-text'
import { AgentCycleButton, AgentDropdown } from './agents/agent-control'
import { openProviderConnection, useNeedsProvider } from './models/missing-model'
import { useModelChoice } from './models/use-model-choice'
import { CatalogStatus, controlClasses, ModelIcon, modelLabel, modelPopoverClasses } from './picker-parts'
import { useShownChoice } from './shown-choices'
import { ThinkingControl, ThinkingSheet } from './thinking-control'
import { useCatalogReadiness } from './use-catalog-readiness'
import { useFocusReturn } from './use-focus-return'
import { useSessionChoiceSteps } from './use-session-choice-steps'
import type { ComposerSelection } from './use-session-selection'

/**
 * The dropdown is loaded as a module, not as a view, because the popover has to know whether it
 * has arrived before it opens.
 */
const lateDropdown = lateModule(() => import('./models/model-dropdown'))
const ModelSheetContent = lateView(() => import('./models/model-sheet').then((module) => module.ModelSheetContent))

type ModelControlsProps = {
  className?: string
  /** Left out: the session of the chat around the controls. */
  sessionId?: string | null
  /** The chat's own choice. Without it the controls work on the window's, and keep that in step with the session. */
  selection?: ComposerSelection | null
  /** Whether the agent of a `selection` may be changed. */
  agentSelectable?: boolean
  /** Models are chosen elsewhere. */
  hidesModel?: boolean
}

/** The agent, model and thinking variant of the next prompt. */
export const ModelControls = memo(function ModelControls({
  className,
  selection,
  agentSelectable = false,
  hidesModel = false,
  ...props
}: ModelControlsProps) {
  const { t } = useI18n()
  const scope = useChatScope()
  // Only undefined falls back to the chat around the controls. Null is a value of its own, for no
  // session, so `??` would be wrong here.
  const sessionId = props.sessionId === undefined ? scope.sessionId : props.sessionId
  const isMobile = useUIStore((state) => state.isMobile)
  const { isReady, isUnavailable } = useCatalogReadiness()
  // Agents have their own readiness, apart from that of the models above, because the two can
  // finish at different times.
  const areAgentsAwaited = useCatalogReadiness('agents').isLoading
  const choice = useModelChoice(sessionId, selection)
  const controlsRef = useRef<HTMLDivElement>(null)
  const [isOpen, setOpen] = useState(false)
  // Lets code outside toggle the picker through the shown controls. The comma expression flips the
  // state and then returns true to the caller.
  useShownChoice(controlsRef, { ...choice, togglePicker: () => (setOpen(!isOpen), true) })
  // With a `selection` of its own the chat doesn't follow the window's choice, so no session is
  // passed on to be kept in step.
  useSessionChoiceSteps(selection ? null : sessionId, scope.directory)
  useEffect(() => {
    if (isReady) recordStartupTrace('ModelControls:ready')
  }, [isReady])
  useEffect(() => preloadProviderLogos(choice.providers.map(({ id }) => id)), [choice.providers])

  /** With a model: the sheet of models led here. */
  const [thinking, setThinking] = useState<{ model?: SelectedModel } | null>(null)
  // The label scrolls while the mouse is over the whole button, not just over the text, so the
  // button keeps track of it.
  const [isPointedAt, setPointedAt] = useState(false)
  // Null until the module has loaded. `isOpen` is therefore only the wish to open; the popover
  // also waits for this and for the catalogue.
  const dropdown = useLateModule(lateDropdown, isOpen)
  const noteReason = useFocusReturn(isOpen && !isMobile)
  // Active only in the gap between asking for the popover and its content being there. On mobile
  // there is no such popover, so it stays off.
  useKeysAhead(isOpen && isReady && !isMobile && dropdown === null)

  const { model } = choice
  // The agent and the model come together: the later one would push the other aside just as that is pressed.
  const isShown = (model !== null || isReady) && !areAgentsAwaited
  // Until a model is known the label is the invitation to select one, and it doubles as the
  // button's text.
  const label = model ? modelLabel(choice.providers, model, t) : t('chat.modelControls.selectModel')
  const isAuto = isAutoModel(model?.providerId, model?.modelId)
  // Waits for `isShown`, so that the offer to connect a provider doesn't flash up while models or
  // agents are still loading.
  const needsProvider = useNeedsProvider() && !model && isShown
  // Without a provider there is nothing to choose from, so the button leads to the connection
  // instead and is rendered without a popover, on any device. The usual button is disabled until
  // the catalogue is ready and the agents have come, and shows the loading status until it can
  // name a model.
  const trigger = needsProvider ? (
    <button type="button" className={controlClasses} onClick={openProviderConnection}>
      <Icon name="add" className="size-3.5" />
      <span className="truncate">{t('chat.modelControls.connectProvider')}</span>
    </button>
  ) : (
    <button
      type="button"
      aria-label={model && isShown ? t('chat.modelControls.modelWith', { model: label }) : undefined}
      disabled={!isReady || !isShown}
      className={controlClasses}
      onMouseEnter={() => setPointedAt(true)}
      onMouseLeave={() => setPointedAt(false)}
      {...(isMobile && { onMouseDown: keepFocus, onClick: () => setOpen(true) })}
    >
      {isShown ? (
        <>
          <ModelIcon {...model} />
          {/* Where a few letters are left of it, the icon says more. */}
          <MarqueeText dir="auto" text={label} isActive={isPointedAt} className={isMobile ? 'max-w-65' : 'max-w-65 @max-[26rem]:hidden'} />
        </>
      ) : (
        <CatalogStatus isUnavailable={isUnavailable} />
      )}
    </button>
  )

  // The agent control is left out if the chat has its own selection and doesn't allow changing its
  // agent. On a phone it also goes away for an automatic model, while the dropdown for the mouse
  // stays. `hidesModel` removes the model button together with the thinking control, but not the
  // agent.
  return (
    <div
      ref={controlsRef}
      data-slot="model-controls"
      className={mergeClassNames('flex min-w-0 items-center gap-0.5 @max-[22rem]/footer:gap-0', className)}
    >
      {isShown &&
        (!selection || agentSelectable) &&
        (isMobile ? !isAuto && <AgentCycleButton choice={choice} /> : <AgentDropdown choice={choice} />)}
      {hidesModel ? null : isMobile || needsProvider ? (
        trigger
      ) : (
        <Popover
          open={isOpen && isReady && dropdown !== null}
          onOpenChange={(open, { reason }) => {
            // Noted before the state changes, so that the reason is known by the time
            // `useFocusReturn` sees the popover closed.
            noteReason(reason)
            setOpen(open)
          }}
        >
          <PopoverTrigger asChild>{trigger}</PopoverTrigger>
          <PopoverContent
            side="top"
            align="end"
            alignOffset={-40}
            aria-label={t('chat.modelControls.selectModel')}
            className={modelPopoverClasses}
            finalFocus={false}
          >
            {dropdown && <dropdown.ModelDropdown choice={choice} isWindowChoice={!selection} onClose={() => setOpen(false)} />}
          </PopoverContent>
        </Popover>
      )}
      {!hidesModel && <ThinkingControl choice={choice} onOpenSheet={isMobile ? () => setThinking({}) : undefined} />}
      {isMobile && (
        <>
          <MobileOverlay open={isOpen && isReady && !thinking} title={t('chat.modelControls.selectModel')} onClose={() => setOpen(false)}>
            <ModelSheetContent
              choice={choice}
              isWindowChoice={!selection}
              onClose={() => setOpen(false)}
              onMoreVariants={({ providerId, modelId }) => setThinking({ model: { providerId, modelId } })}
            />
          </MobileOverlay>
          <ThinkingSheet
            open={thinking !== null}
            choice={choice}
            model={thinking?.model ?? model}
            onBack={thinking?.model && (() => setThinking(null))}
            onClose={() => {
              // Closes both sheets. When `thinking` came from the list of models, `isOpen` is
              // still true underneath, so clearing `thinking` alone would bring that list back,
              // which is just what `onBack` does. Opened from the thinking control, `thinking` is
              // {} without a model: the sheet then shows the current model and has no way back.
              setThinking(null)
              setOpen(false)
            }}
          />
        </>
      )}
    </div>
  )
})
