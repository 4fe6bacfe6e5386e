import { readSetting, type DraftStarter } from '../../contract/settings'

/**
 * Adds the starters that came after the list was first stored, each behind the one it belongs to. Whoever saves the
 * list saves the two flags with it; from then on a starter that is missing was removed by the user.
 */
export function ensureDraftStarterDefaults(list: DraftStarter[], record: Record<string, unknown>): DraftStarter[] {
  const withCraftGoal = readSetting(record, 'draftStartersCraftGoalAdded') ? list : insertCommand(list, 'craft-goal', 'plan-feature')
  return readSetting(record, 'draftStartersScheduleTaskAdded') ? withCraftGoal : insertCommand(withCraftGoal, 'schedule-task', 'craft-goal')
}

function insertCommand(list: DraftStarter[], name: string, after: string): DraftStarter[] {
  const placeOf = (command: string) => list.findIndex((starter) => starter.type === 'command' && starter.name === command)
  if (placeOf(name) >= 0) return list
  const place = placeOf(after) < 0 ? list.length : placeOf(after) + 1
  return list.toSpliced(place, 0, { type: 'command', name })
}
