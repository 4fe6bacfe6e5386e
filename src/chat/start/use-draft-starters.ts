/*
 * Joins the user's global starters with those of the active project and gives the row both the
 * items to draw and the functions that change them. Project lists are read when the project
 * changes and again on each 'project-setup-changed' event, and are held in local state under the
 * project's id. A project change is drawn first and then sent through changeProjectStarters, whose
 * answer replaces what was drawn. Global changes go to saveDraftStarters instead.
 */
import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useCommandsStore } from '../../config/catalogues/commands-store'
import { useSkillsStore } from '../../config/catalogues/skills-store'
import { useI18n } from '../../i18n/i18n-provider'
import { loadProjectDraftStarters } from '../../sessions/projects/project-setup'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { defaultDraftPresetRefs, type DraftPresetRef, saveDraftStarters } from '../../shell/draft-presets'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { showActionFailure } from '../sending/action-failure'
import { type DraftStarterItem, type StarterGroup, toStarterItems } from './starter-items'
import {
  adding,
  changeProjectStarters,
  holdsStarter,
  type ListChange,
  type ProjectChange,
  type ProjectStarters,
  readChangedStarters,
  removing,
} from './starter-lists'

const noStarters: ProjectStarters = { shared: [], personal: [] }

/** Chips and candidates exist only for the commands and skills that are known. */
export function ensureStarterCatalogues(): void {
  void useCommandsStore.getState().loadCommands()
  void useSkillsStore.getState().loadSkills()
}

/** The user's starters everywhere, and those of the active project. */
export function useDraftStarters() {
  const { t } = useI18n()
  const isChat = useSessionUiStore((state) => state.newSessionDraft.target === 'chat')
  const globalRefs = useUIStore((state) => state.draftStarters) ?? defaultDraftPresetRefs()
  const id = useProjectsStore((state) => state.activeProjectId)
  const path = useProjectsStore((state) => state.getActiveProject()?.path)
  const [loaded, setLoaded] = useState<{ id: string; lists: ProjectStarters } | null>(null)
  // The lists of the project before stay in the state until new ones are read, so they count only
  // while their id is the active one.
  const lists = loaded?.id === id ? loaded.lists : noStarters

  useEffect(() => {
    ensureStarterCatalogues()
    if (!id || !path) return undefined
    // Turned off on cleanup: an answer that comes after a switch to another project must not
    // replace that project's lists.
    let isWanted = true
    const show = (reading: Promise<ProjectStarters>) => {
      reading.then(
        (read) => {
          const isEmpty = read.shared.length === 0 && read.personal.length === 0
          // For a project not held yet, an empty answer keeps the state as it is, since noStarters
          // already stands in for it and nothing needs drawing again. If the project is held, the
          // empty answer goes in, or removed chips would stay.
          if (isWanted) setLoaded((held) => (isEmpty && held?.id !== id ? held : { id, lists: read }))
        },
        () => {},
      )
    }
    // The first reading goes straight to the server, while those after an event wait for their
    // turn behind changes under way.
    show(loadProjectDraftStarters({ id, path }))
    const leave = subscribeAppEvents(({ type }) => type === 'project-setup-changed' && show(readChangedStarters({ id, path })))
    return () => {
      isWanted = false
      leave()
    }
  }, [id, path])

  /** The change shows at once, and is taken back when the server doesn't take it. */
  function changeProject(change: ProjectChange): void {
    if (!id || !path) return
    // The user may have switched projects before the server answers, so the id is compared with
    // the store's and not with this render's.
    const show = (shown: ProjectStarters) => useProjectsStore.getState().activeProjectId === id && setLoaded({ id, lists: shown })
    // The same change runs twice, here on the lists shown and later on those the server has, so a
    // ListChange must build a new list and not alter the one it gets.
    show({ shared: change.shared?.(lists.shared) ?? lists.shared, personal: change.personal?.(lists.personal) ?? lists.personal })
    changeProjectStarters({ id, path }, change).then(show, (error: unknown) => {
      show(lists)
      showActionFailure('chat.draftStarters.saveFailed', error)
    })
  }

  // A starter in both lists shows once, as shared: shared [a] and personal [a, b] leave [b] here.
  const personal = lists.personal.filter((ref) => !holdsStarter(lists.shared, ref))
  const present = [...globalRefs, ...lists.shared, ...personal]
  const isPresent =
    (type: DraftPresetRef['type']) =>
    ({ name }: { name: string }) =>
      holdsStarter(present, { type, name })
  const catalogue = {
    // Commands and skills that are no starters come a moment after the first picture, and change nothing here.
    commands: useCommandsStore(useShallow((state) => state.commands.filter(isPresent('command')))),
    skills: useSkillsStore(useShallow((state) => state.skills.filter(isPresent('skill')))),
    isChat,
    t,
  }
  return {
    global: toStarterItems(globalRefs, 'global', catalogue),
    project: [...toStarterItems(lists.shared, 'project', catalogue, true), ...toStarterItems(personal, 'project', catalogue)],
    present,

    /** Of a project only the user's own list changes. */
    changeList(group: StarterGroup, change: ListChange): void {
      if (group === 'project') return changeProject({ personal: change })
      // Without a list of the user's own this starts from the defaults, so the first change saves
      // them along with it. The same list coming back means nothing to save.
      const changed = change(globalRefs)
      if (changed !== globalRefs) void saveDraftStarters(changed)
    },

    toggleShared({ ref, shared }: DraftStarterItem): void {
      // Both lists go in one change, so the chip swaps sides in a single drawing.
      changeProject(shared ? { shared: removing(ref), personal: adding(ref) } : { shared: adding(ref), personal: removing(ref) })
    },
  }
}
