/*
 * Lays out the attempts of one run: facts on top, fused results next, then one section for each
 * variant, and a bar at the bottom. The bar has two states, told apart by the locally held fusing
 * value: progress with a button to begin, or the choice of attempts, judge and agent for a fusion.
 * Cards take their data from the run passed in and hand their actions to act, which marks the page
 * as busy until they end. While a fusion is being put together, the cards' other actions are held
 * back.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { isPrimaryAgentMode } from '../../config/agent-labels'
import { useConfigStore } from '../../config/config-store'
import { useI18n } from '../../i18n/i18n-provider'
import { AgentSelector } from '../../kit/pickers/agents/agent-selector'
import { runGroupLetter } from '../../sessions/attempts/membership'
import { compareByWish, type MultiRunGroup } from '../../sessions/attempts/run-index'
import { describeFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { toast } from '../../ui/toast'
import { addLanes } from '../actions/add-lane'
import { readFirstPrompt } from '../actions/first-prompt'
import type { JudgeChoice } from '../composer/parallel-draft'
import { JudgeRow } from '../composer/parallel-settings'
import { useIsFusionPending } from '../fusion/auto-fusion'
import { FusionIcon } from '../fusion/fusion-icon'
import { isAboutCode } from '../fusion/fusion-inputs'
import { NothingToFuseError, startFusion } from '../fusion/start-fusion'
import type { LaneModel } from '../launch/plan-lanes'
import { AskMore } from './ask-more'
import { MemberCard, StartingCard } from './member-card'
import { labelOfMember } from './member-label'
import { isWaitingForUser, memberStatuses } from './member-status'
import { readChanges } from './member-summaries'
import { archiveMembers, detachInPage, keepInPage, openChanges, openChat } from './page-actions'
import { PromptLine } from './prompt-line'
import { isFinished, type ShownMember, type ShownRun } from './use-run'

/** What is being put together; `choices`: the attempts that the user has said to use or not to use. */
type Fusing = { choices: ReadonlyMap<string, boolean>; judge: JudgeChoice | null; agent: string }

/** `act`: nothing else can be begun until it has ended. */
type RunMembersProps = { run: ShownRun; isBusy: boolean; act(action: () => Promise<unknown>): Promise<void> }

export function RunMembers({ run, isBusy, act }: RunMembersProps) {
  const { t } = useI18n()
  const { group, lanes, fusions, starting } = run
  // Null means that no fusion is being put together. Rendering goes by the derived fusing value
  // below, not by this one.
  const [heldFusing, setFusing] = useState<Fusing | null>(null)
  const startingFusions = starting.filter(({ membership }) => membership.role === 'fusion')
  const startingLanes = starting.filter(({ membership }) => membership.role === 'run')
  // Attempts still starting are included, so a variant gets its section before its first session
  // stands. A set keeps the order of first appearance: A, B, A gives A, B. Attempts without a
  // runGroup share one section under undefined.
  const variants = [...new Set([...lanes, ...startingLanes].map(({ membership }) => membership.runGroup))]
  const finished = lanes.filter(isFinished)
  // Another window may have put the others away.
  const fusing = finished.length > 1 ? heldFusing : null
  // Somebody may have removed the worktree of one. The others can do without it.
  const isUsed = ({ sessionId, summary }: ShownMember) => fusing?.choices.get(sessionId) ?? summary?.diff !== 'unavailable'
  // Worked out on each render from the finished attempts. One that starts working again drops out
  // at once, though the user's choice for it stays in the map and counts again later.
  const sources = fusing ? finished.filter(isUsed) : []

  // Builds a new map, because changing the held one in place would give React nothing to notice.
  // If the fusion has been cancelled meanwhile, null stays null.
  const choose = (id: string, isChosen: boolean) =>
    setFusing((held) => held && { ...held, choices: new Map(held.choices).set(id, isChosen) })
  // Serves attempts and fused results alike. Only attempts can be chosen as sources, so isLane is
  // false for results. Keeping is offered only if there is another member to give up and nothing
  // is still starting, since a starting attempt is not yet among the members.
  const card = (member: ShownMember, isLane: boolean) => (
    <MemberCard
      key={member.sessionId}
      member={member}
      choice={
        fusing && isLane
          ? { isChosen: sources.includes(member), onToggle: () => choose(member.sessionId, !sources.includes(member)) }
          : null
      }
      isBusy={isBusy || fusing !== null}
      onOpenChat={() => openChat(member)}
      onOpenChanges={() => openChanges(member)}
      onKeep={group && group.memberIds.length > 1 && starting.length === 0 ? () => void act(() => keepInPage(group, member)) : undefined}
      onDetach={() => void act(() => detachInPage(member, t))}
      onArchive={() => void act(() => archiveMembers([member], t))}
    />
  )
  // Adds further attempts to one variant, with the models picked in AskMore.
  const ask = (runGroup: string | undefined, models: readonly LaneModel[]) =>
    act(async () => {
      // The group is there, because AskMore is rendered only with one. The error is thrown on
      // after the toast, so the promise that AskMore holds fails too instead of looking like
      // success.
      await addLanes(group!, runGroup, models).catch((error: unknown) => {
        toast.error(t('multirun.overview.ask.failed'), { description: describeFailure(error) })
        throw error
      })
    })
  // Starts the fusion from the sources of the current render. The error ends here, so act sees a
  // normal end and only clears the busy state.
  const fuse = ({ judge, agent }: Fusing) =>
    void act(async () => {
      try {
        // Both assertions rest on the bar: it exists only with a group, and its start button is
        // disabled without a judge.
        await startFusion({ run: group!, sources, judge: judge!, agent: agent || undefined })
        // Reached only on success. After a failure the choices, judge and agent stay as they are,
        // and the user can try again.
        setFusing(null)
        toast.success(t('multirun.fusion.toast.started'))
      } catch (error) {
        console.error('A result of several attempts could not be begun:', error)
        // Having nothing to fuse is told by its own message, so no further description is added.
        // Other failures are described.
        const isEmpty = error instanceof NothingToFuseError
        toast.error(t(`multirun.fusion.toast.${isEmpty ? 'noOutputs' : 'failed'}`), {
          description: isEmpty ? undefined : describeFailure(error),
        })
      }
    })

  return (
    <>
      <ScrollableOverlay outerClassName="min-h-0 grow">
        <div className="flex flex-col gap-6 px-page pb-6">
          <RunFacts run={run} />
          {fusions.length + startingFusions.length > 0 && (
            <Section
              title={
                <>
                  <FusionIcon /> {t('multirun.overview.fusedResult')}
                </>
              }
            >
              <div className="grid gap-3">
                {fusions.map((member) => card(member, false))}
                {startingFusions.map((lane) => (
                  <StartingCard key={lane.id} lane={lane} />
                ))}
              </div>
            </Section>
          )}
          {variants.map((runGroup) => {
            // The first of these lends the section its prompt and the directory for AskMore. If a
            // variant has only starting attempts, there is no first one and both are left out.
            // Standing and starting attempts are then sorted together, so a card keeps its place
            // when its session arrives.
            const ofVariant = lanes.filter(({ membership }) => membership.runGroup === runGroup)
            return (
              <Section
                key={runGroup ?? ''}
                title={variants.length > 1 && t('chat.parallel.variant.name', { variant: runGroupLetter(runGroup) })}
              >
                {ofVariant[0] && <LanePrompt lane={ofVariant[0]} />}
                <div className="grid grid-cols-[repeat(auto-fill,minmax(min(100%,17.5rem),1fr))] gap-3">
                  {[
                    ...ofVariant.map((member) => ({ id: member.sessionId, view: card(member, true) })),
                    ...startingLanes
                      .filter(({ membership }) => membership.runGroup === runGroup)
                      .map((lane) => ({ id: lane.membership.sessionID ?? '', view: <StartingCard key={lane.id} lane={lane} /> })),
                  ]
                    .toSorted((one, other) => compareByWish(one.id, other.id))
                    .map(({ view }) => view)}
                </div>
                {group && !fusing && ofVariant[0] && (
                  <AskMore directory={ofVariant[0].session.directory} isBusy={isBusy} onAsk={(models) => ask(runGroup, models)} />
                )}
              </Section>
            )
          })}
        </div>
      </ScrollableOverlay>
      {group && (
        <footer className="mx-page mb-[calc(0.75rem+var(--mv-safe-area-bottom,0px))] flex shrink-0 flex-wrap items-center gap-2 rounded-lg border bg-elevated px-3 py-2">
          {fusing ? (
            <>
              <FusionIcon />
              <FusionJudge run={group} judge={fusing.judge} onChange={(judge) => setFusing({ ...fusing, judge })} />
              <AgentSelector
                aria-label={t('multirun.overview.fuse.agent')}
                agentName={fusing.agent}
                directory={group.lanes[0]?.session.directory}
                filter={({ mode }) => isPrimaryAgentMode(mode)}
                onChange={(agent) => setFusing({ ...fusing, agent })}
              />
              <span className="text-meta text-muted-foreground">
                {t('multirun.overview.fuse.selected', { count: sources.length, total: finished.length })}
                {' · '}
                {t(`multirun.overview.fuse.${isAboutCode(sources.map(diffOf)) ? 'modeCode' : 'modeAnswers'}`)}
              </span>
              <span className="ms-auto flex gap-2">
                <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => setFusing(null)}>
                  {t('multirun.overview.cancel')}
                </Button>
                <Button size="sm" disabled={isBusy || sources.length < 2 || !fusing.judge} onClick={() => fuse(fusing)}>
                  {t('multirun.fusion.actions.start')}
                </Button>
              </span>
            </>
          ) : (
            <>
              <BarText run={run} />
              <Button
                variant="outline"
                size="sm"
                className="ms-auto"
                disabled={isBusy || finished.length < 2}
                onClick={() => {
                  // The diffs are asked for now because the choice depends on them: an unavailable
                  // diff takes an attempt out by default, and the bar tells from the diffs whether
                  // code or answers are fused.
                  for (const { session } of finished) readChanges(session)
                  const agent = useConfigStore.getState().currentAgentName ?? ''
                  // The map starts empty, which means that the user has decided nothing yet:
                  // isUsed falls back to the state of each diff. Only later clicks put entries in,
                  // and these win over that default.
                  setFusing({ choices: new Map(), judge: readDefaultJudge(group), agent })
                }}
              >
                <FusionIcon />
                {t('multirun.overview.bar.fuse')}
              </Button>
            </>
          )}
        </footer>
      )}
    </>
  )
}

/**
 * Gives the diff only once it has been read. A missing summary or a state such as 'unavailable'
 * becomes null, so the list for isAboutCode keeps one entry for each source.
 */
const diffOf = ({ summary }: ShownMember) => (typeof summary?.diff === 'object' ? summary.diff : null)

/**
 * The judge set for the run's automatic fusion comes first, with its variant. Otherwise the
 * currently chosen model is proposed, without one.
 */
function readDefaultJudge({ autoFusion }: MultiRunGroup): JudgeChoice | null {
  if (autoFusion) return { providerID: autoFusion.providerID, modelID: autoFusion.modelID, variant: autoFusion.variant }
  const { currentProviderId: providerID, currentModelId: modelID } = useConfigStore.getState()
  // A provider without a model, or the reverse, is no judge. The start button then stays disabled
  // until the user picks one.
  return providerID && modelID ? { providerID, modelID } : null
}

function FusionJudge({ run, judge, onChange }: { run: MultiRunGroup; judge: JudgeChoice | null; onChange(judge: JudgeChoice): void }) {
  const directory = run.lanes[0]?.session.directory ?? null
  return <JudgeRow judge={judge ?? { providerID: '', modelID: '' }} directory={directory} onChange={onChange} />
}

/**
 * A false title leaves out the heading, as happens when the run has a single variant.
 */
function Section({ title, children }: { title: ReactNode; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-2.5">
      {title && <h2 className="flex items-center gap-1.5 font-medium">{title}</h2>}
      {children}
    </section>
  )
}

/** How many there are, and how they stand. */
function RunFacts({ run: { group, lanes, starting } }: { run: ShownRun }) {
  const { t } = useI18n()
  // Three attempts in one directory give a set of size one, which brings up the note on the shared
  // directory. A lone attempt shares with nobody, hence the further check on the number of lanes.
  const folders = new Set(lanes.map(({ session }) => session.directory))
  // Follows the order of memberStatuses, so the facts do not change places as attempts move on.
  // Counts of zero are left out below.
  const counts = memberStatuses.map((status) => ({ status, count: lanes.filter((lane) => lane.status === status).length }))
  const isFusionPending = useIsFusionPending(group)
  return (
    <p className="text-meta text-muted-foreground">
      {[
        t('multirun.overview.meta.runs', { count: lanes.length + starting.filter(({ membership }) => membership.role === 'run').length }),
        // The sessions are made from here. A phone that sleeps makes none.
        ...(starting.length > 0 ? [t('multirun.overview.meta.keepOpen')] : []),
        ...(lanes.length > 1 && folders.size === 1 ? [t('multirun.overview.meta.sharedDirectory')] : []),
        ...counts.filter(({ count }) => count > 0).map(({ status, count }) => t(`multirun.overview.status.count.${status}`, { count })),
        ...(isFusionPending ? [t('multirun.overview.meta.autoFusion', { model: labelOfMember({ membership: group!.autoFusion! }) })] : []),
      ].join(' · ')}
    </p>
  )
}

/**
 * An attempt that waits for the user comes before progress, since it will not go on without an
 * answer. The hint appears only when every attempt is done.
 */
function BarText({ run: { lanes, starting } }: { run: ShownRun }) {
  const { t } = useI18n()
  const waiting = lanes.filter(({ status }) => isWaitingForUser(status)).length
  const total = lanes.length + starting.filter(({ membership }) => membership.role === 'run').length
  // Stopped and failed attempts count as done too. One finished, one stopped, one working and one
  // still starting give 2 of 4.
  const done = lanes.filter(({ status }) => !['permission', 'question', 'working', 'notStarted'].includes(status)).length
  if (waiting > 0) return <span>{t('multirun.overview.bar.waiting', { count: waiting })}</span>
  return (
    <span className="text-muted-foreground">
      {done < total ? t('multirun.overview.bar.progress', { done, total }) : t('multirun.overview.bar.hint')}
    </span>
  )
}

/**
 * Reads the first prompt of the session and shows it unless it equals the title.
 */
function LanePrompt({ lane: { session, membership, status } }: { lane: ShownMember }) {
  const [prompt, setPrompt] = useState('')
  const { id } = session
  const isRead = prompt !== ''
  // Runs again at each change of status until a text has been found. A failed read is passed over
  // in silence, and the next change of status tries again.
  useEffect(() => {
    if (isRead) return undefined
    let isGone = false
    readFirstPrompt(session).then(
      (found) => isGone || setPrompt(found?.content.text ?? ''),
      () => {},
    )
    // Also runs before the next attempt to read, so a late answer from an earlier one cannot set
    // the prompt.
    return () => void (isGone = true)
    // The prompt may still be on its way. Once it is there, it stays what it is.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [id, status, isRead])
  // A short one stands above all of this as the title.
  return prompt && prompt !== membership.title ? <PromptLine text={prompt} /> : null
}
